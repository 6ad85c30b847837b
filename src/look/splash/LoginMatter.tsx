import { useEffect, useRef } from 'react'
import { matterSurface } from '@/look/backdrops/skySurface'
import { keepDrawn } from '@/look/backdrops/skyThread'
import { animateSurface } from '@/look/canvas/animateCanvas'
import { isMobileDevice, isMotionLight } from '@/look/canvas/motion'
import { themeSnapshot } from '@/look/canvas/themeSnapshot'
import { MATTER_SHAPES, nextMatterShape, randomMatterShape } from '@/look/splash/matterShapes'
import type { MatterColours } from '@/look/splash/pointCloud'
import './splash.css'

const MATTER_SHAPE_SECONDS = 5.4
const MATTER_MORPH_SECONDS = 1.15
const TURN_A_SECOND = 0.16

const MATTER_RGB_SILVER = '216, 222, 231'
const MATTER_RGB_GOLD = '214, 173, 96'
const MATTER_RGB_SAND = '244, 217, 156'
const DARK: MatterColours = [MATTER_RGB_SILVER, MATTER_RGB_GOLD, MATTER_RGB_SAND]
/** The same three where the page is light and those couldn't be seen. */
const LIGHT: MatterColours = ['104, 116, 140', '158, 112, 34', '196, 146, 62']

const SHAPE_KEY = 'tremzor-login-form'

/** The tab's last figure, or a random one. */
function storedShape(): number {
  const random = randomMatterShape()
  try {
    const stored = sessionStorage.getItem(SHAPE_KEY)
    if (stored !== null && MATTER_SHAPES[Number(stored)]) return Number(stored)
  } catch {
    // as if none was stored
  }
  storeShape(random)
  return random
}

function storeShape(index: number): void {
  try {
    sessionStorage.setItem(SHAPE_KEY, String(index))
  } catch {
    // the next page starts with another one
  }
}

/** Starts slowly, ends slowly. */
const easeMatterMorph = (share: number): number => share * share * share * (share * (6 * share - 15) + 10)

const particleCount = () => (isMobileDevice() ? 1600 : isMotionLight() ? 3200 : 6400)

function startMatter(place: HTMLElement, centered: boolean): () => void {
  const surface = matterSurface(place, { particles: particleCount(), centered })
  const { canvas } = surface
  canvas.className = 'space-backdrop login-matter'
  let figure = storedShape()
  let next = figure
  canvas.dataset.form = MATTER_SHAPES[figure]
  let yaw = 0.4
  let phase = 0

  const advance = (seconds: number) => {
    yaw += TURN_A_SECOND * seconds
    phase += seconds
    if (next === figure && phase >= MATTER_SHAPE_SECONDS) {
      phase = 0
      next = nextMatterShape(figure)
      storeShape(next)
    } else if (next !== figure && phase >= MATTER_MORPH_SECONDS) {
      phase = 0
      figure = next
      canvas.dataset.form = MATTER_SHAPES[figure]
    }
  }
  const draw = (seconds: number) => {
    advance(seconds)
    const share = next === figure ? 0 : easeMatterMorph(phase / MATTER_MORPH_SECONDS)
    return surface.draw({ figure, next, share, yaw, colours: themeSnapshot().scheme === 'light' ? LIGHT : DARK })
  }
  void draw(0) // all that they see who want no motion
  const stop = animateSurface(canvas, { ...surface, draw }, { sharpness: isMobileDevice() ? 1.25 : 1.75 })
  return () => {
    stop()
    surface.end()
  }
}

/** Starting takes a moment, and whatever stands before the picture comes first. The answer ends what was started. */
function afterPainting(start: () => () => void): () => void {
  let undo = () => {}
  const frame = requestAnimationFrame(() => {
    const timer = setTimeout(() => (undo = start()))
    undo = () => clearTimeout(timer)
  })
  return () => {
    cancelAnimationFrame(frame)
    undo()
  }
}

/**
 * A cloud of particles that keeps becoming something else.
 * @param props.centered alone in the window; otherwise it stands beside a form, which is painted first
 */
export function LoginMatter({ centered = false }: { centered?: boolean }) {
  const place = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const begin = () => keepDrawn(() => startMatter(place.current!, centered))
    return centered ? begin() : afterPainting(begin)
  }, [centered])
  return <div ref={place} className="sky" aria-hidden />
}

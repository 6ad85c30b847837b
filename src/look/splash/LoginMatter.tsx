import { useEffect, useRef } from 'react'
import { animateCanvas } from '@/look/canvas/animateCanvas'
import { isMobileDevice, isMotionLight } from '@/look/canvas/motion'
import { themeSnapshot } from '@/look/canvas/themeSnapshot'
import { buildMatterShape, MATTER_SHAPES, nextMatterShape, randomMatterShape } from '@/look/splash/matterShapes'
import { drawPointCloud, type MatterColours, matterLayout } from '@/look/splash/pointCloud'
import './splash.css'

export const MATTER_SHAPE_SECONDS = 5.4
export const MATTER_MORPH_SECONDS = 1.15
const TURN_A_SECOND = 0.16
const PITCH = 0.28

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

function startMatter(canvas: HTMLCanvasElement, centered: boolean): () => void {
  const n = particleCount()
  let index = storedShape()
  let current = new Float32Array(3 * n)
  let target = new Float32Array(3 * n)
  const between = new Float32Array(3 * n)
  buildMatterShape(current, n, MATTER_SHAPES[index]!)
  canvas.dataset.form = MATTER_SHAPES[index]

  let layout = matterLayout(1, 1, centered)
  let yaw = 0.4
  let phase = 0
  let morphing = false

  const advance = (seconds: number) => {
    yaw += TURN_A_SECOND * seconds
    phase += seconds
    if (!morphing && phase >= MATTER_SHAPE_SECONDS) {
      morphing = true
      phase = 0
      index = nextMatterShape(index)
      buildMatterShape(target, n, MATTER_SHAPES[index]!)
      storeShape(index)
    } else if (morphing && phase >= MATTER_MORPH_SECONDS) {
      morphing = false
      phase = 0
      ;[current, target] = [target, current]
      canvas.dataset.form = MATTER_SHAPES[index]
    }
  }
  const shown = () => {
    const share = morphing ? easeMatterMorph(phase / MATTER_MORPH_SECONDS) : 0
    if (share === 0) return current
    for (let i = 0; i < between.length; i++) between[i] = current[i]! + (target[i]! - current[i]!) * share
    return between
  }
  return animateCanvas(canvas, {
    sharpness: isMobileDevice() ? 1.25 : 1.75,
    resize: (width, height) => (layout = matterLayout(width, height, centered)),
    draw(context, seconds) {
      advance(seconds)
      drawPointCloud(context, shown(), n, yaw, PITCH, layout, themeSnapshot().scheme === 'light' ? LIGHT : DARK)
    },
  })
}

/** A cloud of particles that keeps becoming something else. */
export function LoginMatter({ centered = false }: { centered?: boolean }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => (canvas.current ? startMatter(canvas.current, centered) : undefined), [centered])
  return <canvas ref={canvas} className="space-backdrop login-matter" aria-hidden />
}

import { useEffect, useRef } from 'react'
import { skyInks } from '@/look/backdrops/skyInks'
import { skySurface } from '@/look/backdrops/skySurface'
import { keepDrawn } from '@/look/backdrops/skyThread'
import type { SceneOrder } from '@/look/backdrops/skyWorker'
import { animateSurface } from '@/look/canvas/animateCanvas'
import { isMotionOff, reducedMotion } from '@/look/canvas/motion'
import { useThemeSnapshot } from '@/look/canvas/themeSnapshot'
import './scenes.css'

const STANDS_STILL = -1

function startScene(place: HTMLElement, order: SceneOrder): () => void {
  const still = reducedMotion()
  const surface = skySurface(place, order)
  const draw = (seconds: number) =>
    surface.draw(seconds === 0 && (still.matches || isMotionOff()) ? STANDS_STILL : seconds)
  const pace = { fps: { full: 30, light: 15 }, longestStep: 0.1, sharpness: 1.5 }
  const stop = animateSurface(surface.canvas, { ...surface, draw }, pace)
  return () => {
    stop()
    surface.end()
  }
}

/** A cloud of dots that forms the emblem of a service. It fills its parent. */
export function ServiceScene({ kind }: { kind: string }) {
  const place = useRef<HTMLDivElement>(null)
  const { scheme, palette } = useThemeSnapshot()
  const accent = palette.gold.rgb.join()
  useEffect(() => {
    const { star: paper, silver } = skyInks(scheme)
    return keepDrawn(() => startScene(place.current!, { scene: kind, inks: { accent, paper, silver } }))
  }, [kind, scheme, accent])
  return <div ref={place} className="service-scene" aria-hidden />
}

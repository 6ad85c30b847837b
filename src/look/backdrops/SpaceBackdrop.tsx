import { useEffect, useRef } from 'react'
import { channels, parseHex } from '@/core/theme/colour'
import { type SkyInks, skyInks } from '@/look/backdrops/skyInks'
import { createSky, type DrawSky, type SkyId } from '@/look/backdrops/skyPictures'
import { animateCanvas } from '@/look/canvas/animateCanvas'
import { isMobileDevice, isMotionLight } from '@/look/canvas/motion'
import { useThemeSnapshot } from '@/look/canvas/themeSnapshot'
import './backdrops.css'

interface Sky {
  density: number
  mode: SkyId
  /** A planet in the middle of the vortex. */
  planet: boolean
  /** Behind screens that people work with: fainter, slower, and as the motion setting says. */
  workspace: boolean
}

function startSky(canvas: HTMLCanvasElement, { mode, workspace, ...sky }: Sky, inks: SkyInks): () => void {
  const mobile = isMobileDevice()
  const light = workspace && isMotionLight()
  let draw: DrawSky | undefined
  let time = 0
  return animateCanvas(canvas, {
    ...(workspace ? { fps: { full: mobile ? 24 : 30, light: 20 } } : { despite: 'setting' }),
    sharpness: workspace ? (mobile || light ? 1 : 1.35) : mobile ? 1.25 : 2,
    resize: (width, height) => (draw = createSky(mode, { ...sky, width, height, mobile, light, workspace })),
    draw(context, seconds) {
      time += seconds
      draw?.(context, { seconds, time }, inks)
    },
  })
}

/**
 * A moving sky that fills its parent, behind everything else in it.
 * @param props.tint "#" and six hex digits
 */
export function SpaceBackdrop({
  density = 1,
  mode = 'stars',
  planet = false,
  workspace = false,
  tint,
}: Partial<Sky> & { tint?: string }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const { scheme } = useThemeSnapshot()
  useEffect(() => {
    if (!canvas.current) return undefined
    const inks = skyInks(scheme, tint && channels(parseHex(tint)))
    return startSky(canvas.current, { density, mode, planet, workspace }, inks)
  }, [density, mode, planet, workspace, scheme, tint])
  return <canvas ref={canvas} className={`space-backdrop${workspace ? ' workspace-backdrop' : ''}`} aria-hidden />
}

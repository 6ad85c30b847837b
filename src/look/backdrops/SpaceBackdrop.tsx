import { useEffect, useRef } from 'react'
import { channels, parseHex } from '@/core/theme/colour'
import { skyInks } from '@/look/backdrops/skyInks'
import { skySurface } from '@/look/backdrops/skySurface'
import { keepDrawn } from '@/look/backdrops/skyThread'
import type { SkyOrder } from '@/look/backdrops/skyWorker'
import { animateSurface } from '@/look/canvas/animateCanvas'
import { isMobileDevice, isMotionLight } from '@/look/canvas/motion'
import { useThemeSnapshot } from '@/look/canvas/themeSnapshot'
import './backdrops.css'

type Sky = Pick<SkyOrder, 'density' | 'mode' | 'planet' | 'workspace' | 'inks'>

function startSky(place: HTMLElement, sky: Sky): () => void {
  const { workspace } = sky
  const mobile = isMobileDevice()
  const light = workspace && isMotionLight()
  const surface = skySurface(place, { ...sky, mobile, light })
  surface.canvas.className = workspace ? 'space-backdrop workspace-backdrop' : 'space-backdrop'
  const stop = animateSurface(surface.canvas, surface, {
    ...(workspace ? { fps: { full: mobile ? 24 : 30, light: 20 } } : { despite: 'setting' }),
    longestStep: 0.075,
    sharpness: workspace ? (mobile || light ? 1 : 1.35) : mobile ? 1.25 : 2,
  })
  return () => {
    stop()
    surface.end()
  }
}

/**
 * A moving sky that fills its parent, behind everything else in it.
 * @param props.workspace behind screens that people work with: fainter, slower, and as the motion setting says
 * @param props.tint "#" and six hex digits
 */
export function SpaceBackdrop({
  density = 1,
  mode = 'stars',
  planet = false,
  workspace = false,
  tint,
}: Partial<Omit<Sky, 'inks'>> & { tint?: string }) {
  const place = useRef<HTMLDivElement>(null)
  const { scheme } = useThemeSnapshot()
  useEffect(() => {
    const inks = skyInks(scheme, tint && channels(parseHex(tint)))
    return keepDrawn(() => startSky(place.current!, { density, mode, planet, workspace, inks }))
  }, [density, mode, planet, workspace, scheme, tint])
  return <div ref={place} className={workspace ? 'sky workspace-sky' : 'sky'} data-sky={mode} aria-hidden />
}

import type { SkyInks } from '@/look/backdrops/skyInks'
import { createSky, type DrawSky, type SkyId, type SkyView } from '@/look/backdrops/skyPictures'
import { serveSurfaces } from '@/look/canvas/serveSurfaces'
import { type Picture, pictureSurface } from '@/look/canvas/surface'
import { liquidGlass } from '@/look/liquid/liquidGlass'
import { drawServiceScene } from '@/look/scenes/drawServiceScene'
import type { SceneInks } from '@/look/scenes/scenePoints'
import { type MatterOrder, matterPicture } from '@/look/splash/matterPicture'

export interface SkyOrder extends Omit<SkyView, 'width' | 'height'> {
  mode: SkyId
  inks: SkyInks
}

/** The small picture beside a service's title. */
export interface SceneOrder {
  scene: string
  inks: SceneInks
}

/** The glass of the passport. */
export interface LiquidOrder {
  liquid: true
}

function skyPicture({ mode, inks, ...view }: SkyOrder): Picture {
  let drawSky: DrawSky | undefined
  let time = 0
  return {
    resize: (width, height) => (drawSky = createSky(mode, { ...view, width, height })),
    draw(pen, seconds) {
      time += seconds
      drawSky?.(pen, { seconds, time }, inks)
    },
  }
}

/** Seconds below 0 ask for the picture of who wants no motion: the first one. */
function scenePicture({ scene, inks }: SceneOrder): Picture {
  let size = { width: 0, height: 0 }
  let time = 0
  let still = false
  return {
    resize: (width, height) => (size = { width, height }),
    draw(context, seconds) {
      if (seconds !== 0) still = seconds < 0
      time += Math.max(0, seconds)
      drawServiceScene({ context, ...size, ...inks, time: still ? 0 : time }, scene)
    },
  }
}

serveSurfaces<SkyOrder | SceneOrder | MatterOrder | LiquidOrder, never>((context, order) => {
  if ('particles' in order) return pictureSurface(context, matterPicture(order))
  if ('liquid' in order) return liquidGlass(context)
  return pictureSurface(context, 'scene' in order ? scenePicture(order) : skyPicture(order))
})

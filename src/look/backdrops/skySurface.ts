import { skyThread } from '@/look/backdrops/skyThread'
import type { LiquidOrder, SceneOrder, SkyOrder } from '@/look/backdrops/skyWorker'
import type { GlassNews } from '@/look/liquid/liquidGlass'
import type { MatterFrame, MatterOrder } from '@/look/splash/matterPicture'
import { type WorkerSurface, workerSurface } from '@/look/canvas/workerSurface'

/** Its end also takes the canvas away. */
interface OwnSurface<Frame> extends WorkerSurface<Frame> {
  canvas: HTMLCanvasElement
}

/** Puts a canvas of its own into the place, since each can be given to the drawing thread only once. */
function surfaceIn<Frame>(place: HTMLElement, order: object): OwnSurface<Frame> {
  const canvas = document.createElement('canvas')
  place.prepend(canvas)
  const surface = workerSurface<Frame>(skyThread(), canvas, order)
  return {
    ...surface,
    canvas,
    end() {
      canvas.remove()
      surface.end()
    },
  }
}

/** A sky fills the window, and drawn in this thread it would slow typing down. */
export const skySurface = (place: HTMLElement, order: SkyOrder | SceneOrder) => surfaceIn<number>(place, order)

/** A cloud of particles, while the program loads. */
export const matterSurface = (place: HTMLElement, order: MatterOrder) => surfaceIn<MatterFrame>(place, order)

/** The passport's liquid is small, but it moves all day. */
export const liquidSurface = (place: HTMLElement) => surfaceIn<GlassNews>(place, { liquid: true } satisfies LiquidOrder)

import type { SceneOrder, SkyOrder } from '@/look/backdrops/skyWorker'
import { type WorkerSurface, workerSurface } from '@/look/canvas/workerSurface'

let worker: Worker | undefined

/** A sky fills the window, and drawn in this thread it would slow typing down. */
export function skySurface(element: HTMLCanvasElement, order: SkyOrder | SceneOrder): WorkerSurface<number> {
  if (!worker) {
    worker = new Worker(new URL('./skyWorker.ts', import.meta.url), { type: 'module' })
    worker.onerror = () => (worker = undefined) // its file didn't come: the next sky asks again
  }
  return workerSurface(worker, element, order)
}

import type { SceneOrder, SkyOrder } from '@/look/backdrops/skyWorker'
import type { Surface } from '@/look/canvas/surface'

let worker: Worker | undefined

/** Gives the canvas away for good: a sky fills the window, and drawn in this thread it would slow typing down. */
export function skySurface(element: HTMLCanvasElement, order: SkyOrder | SceneOrder): Surface & { end: () => void } {
  if (!worker) {
    worker = new Worker(new URL('./skyWorker.ts', import.meta.url), { type: 'module' })
    worker.onerror = () => (worker = undefined) // its file didn't come: the next sky asks again
  }
  const canvas = element.transferControlToOffscreen()
  const { port1: port, port2: theirs } = new MessageChannel()
  worker.postMessage({ ...order, canvas }, [canvas, theirs])
  const waiting: (() => void)[] = []
  port.onmessage = () => waiting.shift()?.()
  return {
    resize: (size) => port.postMessage(size),
    draw(seconds) {
      port.postMessage(seconds)
      return new Promise((resolve) => waiting.push(resolve))
    },
    end: () => port.postMessage('end'),
  }
}

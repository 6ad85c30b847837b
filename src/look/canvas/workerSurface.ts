import type { CanvasSize } from '@/look/canvas/surface'

/** A canvas that another thread draws. A `Frame` is all that it needs for one picture. */
export interface WorkerSurface<Frame> {
  /** Also draws. */
  resize: (size: CanvasSize) => void
  /** Answers when it is done. */
  draw: (frame: Frame) => Promise<void>
  end: () => void
}

/** What goes through the port of each canvas. */
export type SurfaceNews<Frame> = { size: CanvasSize } | { frame: Frame } | 'end'

export const canDrawElsewhere = (): boolean => typeof Worker !== 'undefined' && typeof OffscreenCanvas !== 'undefined'

/** Gives the canvas away for good. `serveSurfaces` takes it in the worker. */
export function workerSurface<Frame>(
  worker: Worker,
  element: HTMLCanvasElement,
  order: object = {},
): WorkerSurface<Frame> {
  const canvas = element.transferControlToOffscreen()
  const { port1: port, port2: theirs } = new MessageChannel()
  worker.postMessage({ ...order, canvas }, [canvas, theirs])
  const waiting: (() => void)[] = []
  port.onmessage = () => waiting.shift()?.()
  const tell = (news: SurfaceNews<Frame>) => port.postMessage(news)
  return {
    resize: (size) => tell({ size }),
    draw(frame) {
      tell({ frame })
      return new Promise((resolve) => waiting.push(resolve))
    },
    end: () => tell('end'),
  }
}

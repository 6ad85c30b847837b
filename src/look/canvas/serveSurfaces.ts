import type { CanvasSize } from '@/look/canvas/surface'
import type { SurfaceNews } from '@/look/canvas/workerSurface'

interface ServedSurface<Frame> {
  resize: (size: CanvasSize) => void
  draw: (frame: Frame) => void
}

/** In a worker: draws each canvas that `workerSurface` gives away. */
export function serveSurfaces<Order, Frame>(
  open: (context: OffscreenCanvasRenderingContext2D, order: Order) => ServedSurface<Frame>,
): void {
  addEventListener('message', ({ data, ports: [port] }: MessageEvent<Order & { canvas: OffscreenCanvas }>) => {
    const { canvas } = data
    const context = canvas.getContext('2d')
    if (!context || !port) return
    const surface = open(context, data)
    port.onmessage = ({ data: news }: MessageEvent<SurfaceNews<Frame>>) => {
      if (news === 'end') {
        // Its pictures are only let go when a smaller one takes their place, and none comes of an empty canvas.
        canvas.width = canvas.height = 1
        context.clearRect(0, 0, 1, 1)
        port.close()
      } else if ('size' in news) surface.resize(news.size)
      else {
        surface.draw(news.frame)
        port.postMessage('drawn')
      }
    }
  })
}

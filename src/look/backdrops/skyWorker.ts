import type { SkyInks } from '@/look/backdrops/skyInks'
import { createSky, type DrawSky, type SkyId, type SkyView } from '@/look/backdrops/skyPictures'
import { type CanvasSize, pictureSurface } from '@/look/canvas/surface'

export interface SkyOrder extends Omit<SkyView, 'width' | 'height'> {
  mode: SkyId
  inks: SkyInks
}

/** Each sky brings a port of its own, which takes new sizes and the seconds of each frame, and answers a frame. */
addEventListener('message', ({ data, ports: [port] }: MessageEvent<SkyOrder & { canvas: OffscreenCanvas }>) => {
  const { canvas, mode, inks, ...view } = data
  const context = canvas.getContext('2d')
  if (!context || !port) return
  let drawSky: DrawSky | undefined
  let time = 0
  const surface = pictureSurface(context, {
    resize: (width, height) => (drawSky = createSky(mode, { ...view, width, height })),
    draw(pen, seconds) {
      time += seconds
      drawSky?.(pen, { seconds, time }, inks)
    },
  })
  port.onmessage = ({ data: next }: MessageEvent<CanvasSize | number | 'end'>) => {
    if (next === 'end') {
      canvas.width = canvas.height = 0 // its memory is free at once
      port.close()
    } else if (typeof next === 'number') {
      void surface.draw(next)
      port.postMessage('drawn')
    } else surface.resize(next)
  }
})

import type { Rgb } from '@/core/theme/colour'
import type { Pen } from '@/look/canvas/shapes'

/** A disc's soft edge adds as much light as if its squared radius, in pixels, were larger by this. */
const EDGE_LIGHT = 1 / 12

/** Discs by the hundred, thirty times a second: as paths they would take ten times as long. */
export function dotPicture(context: Pen) {
  const ratio = context.getTransform().a
  const picture = context.createImageData(context.canvas.width, context.canvas.height)
  const { data, width, height } = picture

  /** Lays the colour over what the pixel has. */
  const tint = (pixel: number, [red, green, blue]: Rgb, alpha: number) => {
    const sum = alpha + (data[pixel + 3]! / 255) * (1 - alpha)
    const part = alpha / sum
    data[pixel] = data[pixel]! + (red - data[pixel]!) * part
    data[pixel + 1] = data[pixel + 1]! + (green - data[pixel + 1]!) * part
    data[pixel + 2] = data[pixel + 2]! + (blue - data[pixel + 2]!) * part
    data[pixel + 3] = 255 * sum
  }
  return {
    /** In CSS pixels. */
    add(x: number, y: number, radius: number, colour: Rgb, alpha: number): void {
      const [centreX, centreY, reach] = [x * ratio - 0.5, y * ratio - 0.5, radius * ratio + 0.5]
      const light = alpha / (1 + EDGE_LIGHT / (radius * ratio) ** 2)
      const [right, bottom] = [Math.min(width - 1, centreX + reach), Math.min(height - 1, centreY + reach)]
      for (let row = Math.max(0, Math.ceil(centreY - reach)); row <= bottom; row++)
        for (let column = Math.max(0, Math.ceil(centreX - reach)); column <= right; column++) {
          const cover = reach - Math.sqrt((column - centreX) ** 2 + (row - centreY) ** 2)
          if (cover > 0) tint(4 * (row * width + column), colour, Math.min(1, cover) * light)
        }
    },
    /** Replaces what the canvas shows. */
    show: () => context.putImageData(picture, 0, 0),
  }
}

import type { Pen } from '@/look/canvas/shapes'

/** In CSS pixels, and how many of its own pixels a canvas has for each. */
export interface CanvasSize {
  width: number
  height: number
  ratio: number
}

export interface Picture {
  /** The canvas has a new size. */
  resize?: (width: number, height: number) => void
  /**
   * Draws on an empty canvas, in CSS pixels.
   * @param seconds since the last frame; 0 when the same moment is drawn anew
   */
  draw: (context: Pen, seconds: number) => void
}

/** A canvas with its picture, in this thread or in another one. */
export interface Surface {
  /** Also draws. */
  resize: (size: CanvasSize) => void
  /** Another thread answers when it is done. */
  draw: (seconds: number) => Promise<void> | undefined
}

export function pictureSurface(context: Pen, picture: Picture): Surface {
  let [wide, high] = [0, 0]
  const draw = (seconds: number): undefined => {
    context.clearRect(0, 0, wide, high)
    picture.draw(context, seconds)
  }
  return {
    draw,
    resize({ width, height, ratio }) {
      ;[wide, high] = [width, height]
      context.canvas.width = Math.floor(width * ratio)
      context.canvas.height = Math.floor(height * ratio)
      context.setTransform(ratio, 0, 0, ratio, 0, 0)
      picture.resize?.(width, height)
      draw(0)
    },
  }
}

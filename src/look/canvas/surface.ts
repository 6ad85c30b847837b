import type { Pen } from '@/look/canvas/shapes'

/** In CSS pixels, and how many of its own pixels a canvas has for each. */
export interface CanvasSize {
  width: number
  height: number
  ratio: number
}

export interface Picture<Frame = number> {
  /** The canvas has a new size. */
  resize?: (width: number, height: number) => void
  /**
   * Draws on an empty canvas, in CSS pixels.
   * @param frame the seconds since the last one, or all that it shows; 0 when the same moment is drawn anew
   */
  draw: (context: Pen, frame: Frame | 0) => void
}

/** A canvas with its picture, in this thread or in another one. */
export interface Surface<Frame = number> {
  /** Also draws. */
  resize: (size: CanvasSize) => void
  /** Another thread answers when it is done. */
  draw: (frame: Frame | 0) => Promise<void> | undefined
}

export function pictureSurface<Frame = number>(context: Pen, picture: Picture<Frame>): Surface<Frame> {
  let [wide, high] = [0, 0]
  const draw = (frame: Frame | 0): undefined => {
    context.clearRect(0, 0, wide, high)
    picture.draw(context, frame)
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

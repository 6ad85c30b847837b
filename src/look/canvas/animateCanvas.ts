import { windowMode } from '@/core/window/windowMode'
import { animate, type Frames } from '@/look/canvas/frameLoop'

export interface CanvasPicture extends Pick<Frames, 'fps' | 'despite'> {
  /** The highest pixel ratio that is worth its cost. */
  sharpness: number
  /** The canvas has a new size. */
  resize?: (width: number, height: number) => void
  /**
   * Draws on an empty canvas, in CSS pixels.
   * @param seconds since the last frame; 0 when the same moment is drawn anew
   */
  draw: (context: CanvasRenderingContext2D, seconds: number) => void
}

/** Draws a picture that moves while it may, and stands still otherwise. The answer ends that. */
export function animateCanvas(canvas: HTMLCanvasElement, picture: CanvasPicture): () => void {
  const context = canvas.getContext('2d')
  if (!context) return () => {}
  const { sharpness, resize, fps, despite } = picture
  let [width, height] = [0, 0]

  const draw = (seconds: number) => {
    context.clearRect(0, 0, width, height)
    picture.draw(context, seconds)
  }
  const box = new ResizeObserver(() => {
    const { width: wide, height: high } = canvas.getBoundingClientRect()
    const ratio = Math.min(sharpness, devicePixelRatio || 1)
    ;[width, height] = [Math.max(1, Math.floor(wide)), Math.max(1, Math.floor(high))]
    canvas.width = Math.floor(width * ratio)
    canvas.height = Math.floor(height * ratio)
    context.setTransform(ratio, 0, 0, ratio, 0, 0)
    resize?.(width, height)
    draw(0)
  })
  box.observe(canvas)
  const stop = animate(canvas, {
    fps,
    despite,
    draw,
    rest: () => windowMode() === 'shown' && draw(0), // nobody sees a hidden one
  })
  return () => {
    stop()
    box.disconnect()
  }
}

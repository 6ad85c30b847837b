import { windowMode } from '@/core/window/windowMode'
import { animate, type Frames } from '@/look/canvas/frameLoop'
import { type Picture, pictureSurface, type Surface } from '@/look/canvas/surface'

interface Pace extends Pick<Frames, 'fps' | 'despite' | 'longestStep'> {
  /** The highest pixel ratio that is worth its cost. */
  sharpness: number
  /** Motion ended, for whatever reason. */
  onRest?: () => void
}

/** Tells the surface when its canvas has a new size and when a frame is due. The answer ends that. */
export function animateSurface(
  canvas: HTMLCanvasElement,
  surface: Surface,
  { sharpness, onRest, ...pace }: Pace,
): () => void {
  const box = new ResizeObserver(() => {
    const { width, height } = canvas.getBoundingClientRect()
    surface.resize({
      width: Math.max(1, Math.floor(width)),
      height: Math.max(1, Math.floor(height)),
      ratio: Math.min(sharpness, devicePixelRatio || 1),
    })
  })
  box.observe(canvas)
  const stop = animate(canvas, {
    ...pace,
    draw: surface.draw,
    rest() {
      onRest?.()
      if (windowMode() === 'shown') void surface.draw(0) // nobody sees a hidden one
    },
  })
  return () => {
    stop()
    box.disconnect()
  }
}

/** Draws a picture that moves while it may, and stands still otherwise. The answer ends that. */
export function animateCanvas(canvas: HTMLCanvasElement, picture: Picture & Pace): () => void {
  const context = canvas.getContext('2d')
  return context ? animateSurface(canvas, pictureSurface(context, picture), picture) : () => {}
}

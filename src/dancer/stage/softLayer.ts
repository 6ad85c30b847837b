import type { Pen } from '@/look/canvas/shapes'

/** What is soft anyway needs no sharp pixels: a quarter of the width and height is a sixteenth of the work. */
const COARSENESS = 4

type DrawSoft = (pen: Pen, size: readonly [number, number], opacity: number, draw: (soft: Pen) => void) => void

/** Draws through a small canvas, which is then enlarged onto the large one. */
export function createSoftLayer(): DrawSoft {
  const canvas = new OffscreenCanvas(1, 1)
  const soft = canvas.getContext('2d')
  return (pen, [width, height], opacity, draw) => {
    if (!soft) return
    const { a: ratio } = pen.getTransform()
    const scale = ratio / COARSENESS
    const [wide, high] = [Math.ceil(width * scale), Math.ceil(height * scale)]
    if (canvas.width !== wide || canvas.height !== high) Object.assign(canvas, { width: wide, height: high })
    soft.setTransform(scale, 0, 0, scale, 0, 0)
    soft.clearRect(0, 0, width + COARSENESS, height + COARSENESS)
    draw(soft)
    pen.globalAlpha = opacity
    pen.drawImage(canvas, 0, 0, wide / scale, high / scale)
    pen.globalAlpha = 1
  }
}

/** Draws on a canvas of the page or of a worker. Sizes and places are in CSS pixels. */
export type Pen = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

export function fillDisc(context: Pen, x: number, y: number, radius: number, fill: string | CanvasGradient): void {
  context.beginPath()
  context.arc(x, y, radius, 0, 2 * Math.PI)
  context.fillStyle = fill
  context.fill()
}

/** A ball that is lit from the upper left. */
export function fillShadedBall(
  context: Pen,
  x: number,
  y: number,
  radius: number,
  lightColor: string,
  darkColor: string,
): void {
  const shade = context.createRadialGradient(x - 0.38 * radius, y - 0.36 * radius, 0, x, y, radius)
  shade.addColorStop(0, lightColor)
  shade.addColorStop(1, darkColor)
  fillDisc(context, x, y, radius, shade)
}

/** Adds a line to the path, which the caller strokes. */
export function addSegment(context: Pen, x1: number, y1: number, x2: number, y2: number): void {
  context.moveTo(x1, y1)
  context.lineTo(x2, y2)
}

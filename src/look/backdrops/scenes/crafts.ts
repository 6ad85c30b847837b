import { addSegment, fillShadedBall, type Pen } from '@/look/canvas/shapes'

/** A small ball with four long antennas. */
export function drawProbeCraft(context: Pen): void {
  context.beginPath()
  addSegment(context, -5, 5, -24, 28)
  addSegment(context, -2, 6, -10, 39)
  addSegment(context, 2, 6, 11, 40)
  addSegment(context, 5, 5, 24, 27)
  context.strokeStyle = '#adc3dc'
  context.lineWidth = 0.7
  context.stroke()
  fillShadedBall(context, 0, 0, 8.5, '#f5f7fb', '#455370')
  context.beginPath()
  context.ellipse(0, 2, 8.14, 2.45, 0.22, 0, Math.PI)
  context.strokeStyle = 'rgba(232, 241, 252, 0.6)'
  context.stroke()
}

function drawPanel(context: Pen, left: number): void {
  const [width, height] = [21, 20]
  context.fillStyle = '#243d73'
  context.fillRect(left, -height / 2, width, height)
  context.strokeStyle = '#719cc8'
  context.strokeRect(left, -height / 2, width, height)
  context.beginPath()
  addSegment(context, left, 0, left + width, 0)
  for (const x of [5.25, 10.5, 15.75]) addSegment(context, left + x, -height / 2, left + x, height / 2)
  context.stroke()
}

/** A tube between two solar panels. */
export function drawTelescopeCraft(context: Pen): void {
  context.lineWidth = 0.7
  context.beginPath()
  addSegment(context, -30, 0, 30, 0)
  context.strokeStyle = '#8babc8'
  context.stroke()
  drawPanel(context, -34)
  drawPanel(context, 13)

  const metal = context.createLinearGradient(-8, 0, 8, 0)
  metal.addColorStop(0, '#6a7992')
  metal.addColorStop(0.35, '#e2e8ef')
  metal.addColorStop(1, '#39485d')
  context.fillStyle = metal
  context.fillRect(-6, -17, 12, 21)
  context.beginPath()
  context.rect(-8, 3, 16, 13)
  context.ellipse(0, 16, 8, 3, 0, 0, Math.PI)
  context.fill()

  context.beginPath()
  context.ellipse(0, -17, 6, 3, 0, 0, 2 * Math.PI)
  context.fillStyle = '#151e32'
  context.fill()
  context.strokeStyle = '#deebf8'
  context.stroke()
  context.beginPath()
  addSegment(context, -8, 7, 8, 7)
  addSegment(context, -8, 12, 8, 12)
  context.strokeStyle = '#68758b'
  context.stroke()
}

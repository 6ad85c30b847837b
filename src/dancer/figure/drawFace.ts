/*
 * Draws eyes, brows, mouth and cheeks at fixed places of the figure's frame and lets the pen move
 * them. The expression gives the shapes, while the pose adds tilt, nod, confidence and blush. The
 * pen is restored at the end, so nothing here affects later drawing.
 */
import type { DanceFace } from '@/dancer/figure/danceFace'
import type { FigureArt } from '@/dancer/figure/figureArt'
import type { Facing } from '@/dancer/figure/limbs'
import type { DancePose } from '@/dancer/moves/dancePose'
import { clampUnit } from '@/dancer/moves/easing'
import { robotCheekCenters, robotHead } from '@/look/robot/robotShape'
import type { Pen } from '@/look/canvas/shapes'

const { x: CENTRE, y: MIDDLE } = robotHead

/** The face fades out as the head turns away. */
export const faceShare = ({ front }: Facing): number => clampUnit((front + 0.12) / 0.68)

function fillEllipse(pen: Pen, x: number, y: number, width: number, height: number): void {
  pen.beginPath()
  pen.ellipse(x, y, width, height, 0, 0, 2 * Math.PI)
  pen.fill()
}

function drawEye(pen: Pen, pose: DancePose, face: DanceFace, side: 1 | -1): void {
  const x = CENTRE + 12.5 * side
  const y = 57 + 3 * side * pose.head
  const open = face.eyeHeight * (1 - face.eyelid) * (1 - 0.42 * pose.confidence)
  // A closed eye remains as a thin line. With height 5.8, no lid and full confidence, `open` is
  // about 3.4.
  fillEllipse(pen, x, y, face.eyeWidth, Math.max(0.65, open))
  // Measured from the full height of the eye, so a blink does not pull the brow down.
  const brow = y - face.eyeHeight - 5.5
  const slant = 2.2 * side * face.brows // pleading brows rise between the eyes
  pen.beginPath()
  pen.moveTo(x - 5, brow - slant)
  pen.quadraticCurveTo(x, brow - 1.8, x + 5, brow + slant)
  pen.lineWidth = 1.5
  pen.stroke()
}

function drawMouth(pen: Pen, { mouthWidth, opening, smile }: DanceFace): void {
  const corner = 75 - smile
  // The jaw does most of the work: an opening of 10 moves the upper control points by 6.2 and the
  // lower ones by 10.
  const upper = 75 - 0.62 * opening
  const lower = 75 + opening + smile
  pen.beginPath()
  pen.moveTo(CENTRE - mouthWidth, corner)
  pen.bezierCurveTo(105, upper, 115, upper, CENTRE + mouthWidth, corner)
  pen.bezierCurveTo(115, lower, 105, lower, CENTRE - mouthWidth, corner)
  pen.fill()
}

export function drawFace(
  pen: Pen,
  { inks }: FigureArt,
  pose: DancePose,
  face: DanceFace,
  facing: Facing,
  opacity: number,
): void {
  // Nothing is left once `front` falls to -0.12; from 0.56 on the face is at full strength.
  const share = opacity * faceShare(facing)
  pen.save()
  pen.translate(CENTRE + 31 * facing.side + 9 * pose.head, MIDDLE + 8 * pose.nod)
  // Squeezed about its own centre, hence the shifts before and after. The floor at 0 prevents a
  // mirrored face when the head looks away.
  pen.scale(0.19 + 0.81 * Math.max(0, facing.front), 1)
  pen.translate(-CENTRE, -MIDDLE)
  pen.globalAlpha = share
  pen.fillStyle = pen.strokeStyle = inks.ink
  drawEye(pen, pose, face, -1)
  drawEye(pen, pose, face, 1)
  drawMouth(pen, face)
  // Must follow the eyes and mouth, because it replaces both their opacity and their ink.
  pen.globalAlpha = share * clampUnit(Math.max(pose.blush, face.cheeks))
  pen.fillStyle = inks.cheek
  for (const { x, y } of robotCheekCenters) fillEllipse(pen, x, y, 4.6 + 4 * pose.blush, 2.6 + 1.8 * pose.blush)
  pen.restore()
}

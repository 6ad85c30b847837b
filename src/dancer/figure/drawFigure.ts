/*
 * Turns a pose into one whole dancer by nesting frames of the pen: first the place on the floor
 * with jump and flip, then the leaning body, then the squeezed head. Legs are drawn in the first,
 * arms in the second, face and necklace in the last, so the order of steps decides both position
 * and overlap. `limbs` supplies the joints, and the shared art supplies inks, paths and tags.
 * Opacity is handed down as a number, because setting the pen's alpha replaces the old value
 * instead of multiplying it.
 */
import { wrapPortrait } from '@/dancer/figure/backPortrait'
import type { DanceFace } from '@/dancer/figure/danceFace'
import { drawFace, faceShare } from '@/dancer/figure/drawFace'
import type { FigureArt } from '@/dancer/figure/figureArt'
import {
  type Arm,
  type DancerSlot,
  type Facing,
  facingOf,
  goggles,
  hangingArms,
  type HandTarget,
  type Leg,
  standingLegs,
} from '@/dancer/figure/limbs'
import { tagFontSize } from '@/dancer/figure/nameTag'
import type { DancePose } from '@/dancer/moves/dancePose'
import { fillDisc, type Pen } from '@/look/canvas/shapes'
import { robotHead, type RobotPoint } from '@/look/robot/robotShape'

export interface Figure {
  pose: DancePose
  face: DanceFace
  slot: DancerSlot
  /** Hangs round the neck. */
  label?: string
  /** The guest of a duet fades in and out, has long hair, and gives the left hand. */
  guest?: number
  hand?: HandTarget
}

const { x: CENTRE, y: MIDDLE, radius: RADIUS } = robotHead

function strokeThrough(pen: Pen, ...[first, ...rest]: [RobotPoint, ...RobotPoint[]]): void {
  pen.beginPath()
  pen.moveTo(first.x, first.y)
  for (const { x, y } of rest) pen.lineTo(x, y)
  pen.stroke()
}

function drawRod(pen: Pen, { inks }: FigureArt, ...joints: [RobotPoint, ...RobotPoint[]]): void {
  pen.strokeStyle = inks.rod
  pen.lineWidth = 6.5
  strokeThrough(pen, ...joints)
}

function drawLeg(pen: Pen, art: FigureArt, { hip, knee, ankle, heel }: Leg, footwork: number, opacity: number): void {
  // The rod ends where the heel is, up to 6 units aside and 9 above the ankle, while the foot
  // below turns about the ankle.
  drawRod(pen, art, hip, knee, { x: ankle.x - 6 * heel, y: ankle.y - 9 * heel })
  if (footwork <= 0.03) return
  pen.save()
  pen.translate(ankle.x, ankle.y)
  pen.rotate(0.64 * heel)
  pen.globalAlpha = opacity * footwork
  pen.strokeStyle = art.inks.ink
  pen.lineWidth = 6
  strokeThrough(pen, { x: -13, y: -2 }, { x: 2, y: -2 })
  pen.restore()
}

/** A fist with two fingers up. */
function drawHorns(pen: Pen, { inks }: FigureArt, { hand, side, horns }: Arm): void {
  pen.save()
  pen.translate(hand.x, hand.y)
  pen.rotate(0.17 * side)
  // The outline is drawn for the right hand; a negative width mirrors it for the left.
  pen.scale(horns * side, horns)
  pen.beginPath()
  pen.moveTo(-6, 5)
  pen.lineTo(-7, -3)
  pen.lineTo(-8, -13)
  pen.quadraticCurveTo(-6.5, -16, -5, -13)
  pen.lineTo(-3, -5)
  pen.quadraticCurveTo(0, -8, 4, -5)
  pen.lineTo(6, -13)
  pen.quadraticCurveTo(8, -15.5, 9, -12)
  pen.lineTo(7, 3)
  pen.quadraticCurveTo(5, 8, 0, 7)
  pen.closePath()
  pen.fillStyle = inks.shell
  pen.fill()
  pen.strokeStyle = inks.seam
  pen.lineWidth = 1.4
  pen.stroke()
  pen.restore()
}

function drawMicrophone(pen: Pen, { inks }: FigureArt, { x, y }: RobotPoint, size: number): void {
  pen.save()
  pen.translate(x, y)
  pen.rotate(0.48)
  pen.scale(size, size)
  // Puts the lower end of the handle, at 17, just 1 unit beyond the hand, so the microphone grows
  // out of the grip.
  pen.translate(0, -16)
  pen.strokeStyle = inks.outline
  pen.lineWidth = 3
  strokeThrough(pen, { x: 0, y: 17 }, { x: 0, y: 4 })
  strokeThrough(pen, { x: -5, y: -1 }, { x: -12, y: 7 })
  strokeThrough(pen, { x: 5, y: -1 }, { x: 12, y: 7 })
  // The stroke below begins no path of its own: it relies on the circle that `fillDisc` leaves.
  fillDisc(pen, 0, 0, 6, inks.shell)
  pen.strokeStyle = inks.ink
  pen.lineWidth = 1.7
  pen.stroke()
  pen.restore()
}

/**
 * Needs `front` below 0, as the caller checks: the canvas ignores a negative alpha and would keep
 * the old one.
 */
function drawBackOfHead(pen: Pen, art: FigureArt, facing: Facing, opacity: number): void {
  pen.save()
  pen.beginPath()
  pen.arc(CENTRE, MIDDLE, RADIUS - 1, 0, 2 * Math.PI)
  pen.clip()
  pen.globalAlpha = opacity * 0.1 * -facing.front
  pen.fillStyle = art.inks.ink
  pen.fill(art.jaw)
  if (art.portrait) {
    // Clips add up: the portrait stays inside both the disc and the part above the seam.
    // Multiplying lets its ink darken the shell.
    pen.clip(art.crown)
    pen.globalCompositeOperation = 'multiply'
    wrapPortrait(pen, art.portrait, facing, opacity)
  }
  pen.restore()
}

function drawLongHair(pen: Pen, { inks }: FigureArt): void {
  pen.beginPath()
  pen.moveTo(63, 62)
  pen.bezierCurveTo(47, 8, 107, -3, 139, 15)
  pen.bezierCurveTo(168, 21, 163, 67, 176, 98)
  pen.quadraticCurveTo(153, 105, 148, 77)
  pen.quadraticCurveTo(145, 41, 119, 34)
  pen.quadraticCurveTo(97, 57, 73, 48)
  pen.quadraticCurveTo(68, 81, 57, 93)
  pen.quadraticCurveTo(62, 80, 63, 62)
  pen.fillStyle = inks.seam
  pen.fill()
}

function drawNecklace(pen: Pen, { inks, tags }: FigureArt, name: string, unit: number, pose: DancePose): void {
  const { side } = facingOf(pose)
  pen.beginPath()
  pen.moveTo(87 + 3 * side, 93)
  pen.quadraticCurveTo(CENTRE + 7 * side, 115, 133 + 3 * side, 93)
  pen.strokeStyle = inks.ink
  // In a scaled frame a thin line could vanish. With a unit of 0.5 it gets 1.4 units, which is
  // still 0.7 CSS pixels.
  pen.lineWidth = Math.max(0.38, 0.7 / unit)
  pen.stroke()
  pen.strokeStyle = inks.outline
  // Light dashes over the dark cord look like beads. They are switched off again before the ring,
  // which has to be a whole line.
  pen.setLineDash([0.7, 2.2])
  pen.stroke()
  pen.setLineDash([])
  const x = CENTRE + 7 * side + 3 * pose.head
  pen.beginPath()
  pen.ellipse(x, 107.3, 1.75, 2.25, 0, 0, 2 * Math.PI)
  pen.stroke()
  const tag = tags(name, unit)
  // The picture includes a margin for its rim; taking off half of it puts the top of the pill at
  // 109. The tag's own unit counts here, since a kept tag may have been drawn for a slightly
  // different one.
  if (tag)
    pen.drawImage(
      tag.picture,
      x - tag.width / 2,
      109 - (tag.height - tagFontSize(tag.unit) - 3) / 2,
      tag.width,
      tag.height,
    )
}

/** One dancer, from the legs to the name. */
export function drawFigure(pen: Pen, art: FigureArt, { pose, face, slot, label, guest, hand }: Figure): void {
  // A guest faded to 0 is still a guest, so the code below asks for `undefined` and not for a
  // falsy value.
  const opacity = guest ?? 1
  const facing = facingOf(pose)
  const { unit } = slot
  pen.save()
  pen.globalAlpha = opacity
  pen.lineCap = pen.lineJoin = 'round'
  // Height 185 of the figure rests on the floor. With a unit of 2, a jump of 10 lifts it by 20
  // pixels.
  pen.translate(slot.x + pose.travel * slot.travel, slot.floor - (185 + pose.jump) * unit)
  pen.scale(unit, unit)
  pen.translate(0, 96)
  // The flip turns about a point at height 96 on the centre line. The pair (1, 0) means upright.
  pen.rotate(Math.atan2(pose.flipY, pose.flipX))
  pen.translate(-CENTRE, -96)

  // The hips already include lean, sway and drop, so the legs must be drawn before the pen takes
  // these on.
  const { drop, legs } = standingLegs(pose, slot)
  for (const leg of legs) drawLeg(pen, art, leg, pose.footwork, opacity)

  pen.translate(CENTRE + pose.hipX, MIDDLE + drop)
  pen.rotate(pose.lean)
  pen.translate(-CENTRE, -MIDDLE)
  const rings = goggles(pose, facing)
  // The right hand cannot do both: as the rings form, the microphone shrinks away.
  const microphone = pose.mic * (1 - rings)
  // Without a side of its own, the target goes to the right hand of the host and the left hand of
  // the guest.
  const arms = hangingArms(pose, drop, hand && { ...hand, side: hand.side ?? (guest === undefined ? 1 : -1) })
  for (const arm of arms) {
    drawRod(pen, art, arm.shoulder, arm.elbow, arm.hand)
    if (arm.horns >= 0.025) drawHorns(pen, art, arm)
    if (arm.side > 0 && microphone > 0.02) drawMicrophone(pen, art, arm.hand, microphone)
  }

  pen.translate(CENTRE, MIDDLE)
  // A full nod lowers the head to 0.89 of its height, and a profile narrows it to 0.93. This holds
  // for everything drawn from here to the necklace.
  pen.scale(0.93 + 0.07 * Math.abs(facing.front), 1 - 0.11 * Math.abs(pose.nod))
  pen.translate(-CENTRE, -MIDDLE)
  fillDisc(pen, CENTRE, MIDDLE, RADIUS, art.inks.shell)
  pen.globalAlpha = opacity * (0.78 + 0.22 * pose.glow)
  pen.strokeStyle = art.inks.outline
  pen.lineWidth = 1.3
  pen.stroke()
  pen.globalAlpha = opacity
  if (guest === undefined && facing.front < 0) drawBackOfHead(pen, art, facing, opacity)
  pen.strokeStyle = art.inks.seam
  pen.lineWidth = 1.7
  pen.stroke(art.seam)
  // Over the shell and under the face, so that the fringe does not hide the eyes.
  if (guest !== undefined) drawLongHair(pen, art)
  const faceOpacity = opacity * faceShare(facing)
  if (faceShare(facing) > 0.01) drawFace(pen, art, pose, face, facing, opacity)

  // A second pass over the arms: hands at the face belong in front of the head, which has covered
  // the first pass.
  for (const arm of arms) {
    if (arm.side > 0 && microphone > 0.02) {
      pen.globalAlpha = faceOpacity // the head would hide what is held before its mouth
      drawRod(pen, art, arm.elbow, arm.hand)
      drawMicrophone(pen, art, arm.hand, microphone)
    }
    // The same threshold from which `hangingArms` moves the hands to the eyes.
    if (rings <= 0.025) continue
    pen.globalAlpha = opacity * rings
    drawRod(pen, art, arm.elbow, arm.hand)
    pen.beginPath()
    pen.arc(arm.hand.x, arm.hand.y, 7.5, 0, 2 * Math.PI)
    pen.strokeStyle = art.inks.ink
    pen.lineWidth = 2.4
    pen.stroke()
  }
  // The passes above may have left a fainter alpha, which the necklace would otherwise inherit.
  pen.globalAlpha = opacity
  if (label) drawNecklace(pen, art, label, unit, pose)
  pen.restore()
}

import type { DancePose } from '@/dancer/moves/dancePose'
import { clampUnit } from '@/dancer/moves/easing'
import { robotHead, robotLimbs, type RobotPoint as Point } from '@/look/robot/robotShape'

/** Where a dancer stands, in CSS pixels. */
export interface DancerSlot {
  x: number
  floor: number
  /** Pixels for each unit of the figure. */
  unit: number
  /** How far it gets with `travel` or a `ground` of 1. */
  travel: number
}

/** What a hand reaches for, in units of the figure. */
export interface HandTarget {
  /** How far it gets, 0 to 1. */
  amount: number
  /** 1 for the right hand, -1 for the left. */
  side?: 1 | -1
  x: number
  /** Without it the hand stays low. */
  y?: number
}

/** `front` is 1 towards the viewer and -1 away; `side` is 1 and -1 in profile. */
export interface Facing {
  front: number
  side: number
}

export function facingOf({ turnX, turnZ }: Pick<DancePose, 'turnX' | 'turnZ'>): Facing {
  const length = Math.max(0.5, Math.hypot(turnX, turnZ))
  return { front: turnX / length, side: turnZ / length }
}

const { x: CENTRE, y: HEAD_Y } = robotHead

/** Distances from the centre line shrink as the figure turns, and change sides with its back. */
const seen = (x: number, { front }: Facing): number => CENTRE + (x - CENTRE) * front

const lengthOf = ({ root, tip }: { root: Point; tip: Point }) => Math.hypot(tip.x - root.x, tip.y - root.y)

const [leftArm, rightArm, leftLeg, rightLeg] = robotLimbs
const ARMS = [
  { ...leftArm, side: -1, upper: 'lUpper', fore: 'lFore', horns: 'lHorns' },
  { ...rightArm, side: 1, upper: 'rUpper', fore: 'rFore', horns: 'rHorns' },
] as const
const LEGS = [
  { ...leftLeg, side: -1, step: 'lStep', lift: 'lLift', shin: 'lShin', ground: 'lGround', heel: 'lHeel' },
  { ...rightLeg, side: 1, step: 'rStep', lift: 'rLift', shin: 'rShin', ground: 'rGround', heel: 'rHeel' },
] as const

export interface Leg {
  hip: Point
  knee: Point
  ankle: Point
  heel: number
}

/** Both legs, and how far the body sinks: no leg gets longer to reach the floor. */
export function standingLegs(pose: DancePose, slot: DancerSlot): { drop: number; legs: Leg[] } {
  const facing = facingOf(pose)
  const [cos, sin] = [Math.cos(pose.lean), Math.sin(pose.lean)]
  const placed = LEGS.map((leg) => {
    const length = lengthOf(leg)
    const [dx, dy] = [seen(leg.root.x, facing) - CENTRE, leg.root.y - HEAD_Y]
    const hip = { x: CENTRE + pose.hipX + dx * cos - dy * sin, y: HEAD_Y + dx * sin + dy * cos }
    const foot = {
      x:
        seen(leg.tip.x + pose[leg.step] + pose[leg.shin] * pose[leg.lift], facing) +
        (pose[leg.ground] * slot.travel) / slot.unit,
      y: leg.tip.y - pose[leg.lift],
    }
    const drop = foot.y - hip.y - Math.sqrt(Math.max(0, length ** 2 - (foot.x - hip.x) ** 2))
    return { hip, foot, length, drop, outward: facing.front < 0 ? -leg.side : leg.side, heel: pose[leg.heel] }
  })
  const drop = Math.max(pose.hipY, ...placed.map((leg) => leg.drop))
  const legs = placed.map(({ hip: { x, y }, foot, length, outward, heel }) => {
    const hip = { x, y: y + drop }
    const distance = Math.max(0.001, Math.hypot(foot.x - hip.x, foot.y - hip.y))
    const reach = Math.min(length, distance)
    const [ux, uy] = [(foot.x - hip.x) / distance, (foot.y - hip.y) / distance]
    const thigh = 0.48 * length
    const along = (reach ** 2 + thigh ** 2 - (length - thigh) ** 2) / (2 * reach)
    const aside = Math.sqrt(Math.max(0, thigh ** 2 - along ** 2)) * outward
    return {
      hip,
      knee: { x: hip.x + ux * along + uy * aside, y: hip.y + uy * along - ux * aside },
      ankle: { x: hip.x + ux * reach, y: hip.y + uy * reach },
      heel,
    }
  })
  return { drop, legs }
}

export interface Arm {
  side: 1 | -1
  shoulder: Point
  elbow: Point
  hand: Point
  /** The size of the horns that it shows. */
  horns: number
}

/** A point of the floor's frame, as the leaning upper body sees it. */
function inBodyFrame({ hipX, lean }: DancePose, drop: number, { x, y }: HandTarget): Point {
  if (y === undefined) return { x: x - hipX, y: 101 - drop }
  const [dx, dy] = [x - hipX - CENTRE, y - drop - HEAD_Y]
  const [cos, sin] = [Math.cos(lean), Math.sin(lean)]
  return { x: CENTRE + dx * cos + dy * sin, y: HEAD_Y - dx * sin + dy * cos }
}

const toward = (from: Point, to: Point, part: number): Point => ({
  x: from.x + (to.x - from.x) * part,
  y: from.y + (to.y - from.y) * part,
})

/** The point between the eye and where the hands hold their rings. */
const eyeCentre = ({ head, nod }: DancePose, { side }: Facing, eye: 1 | -1): Point => ({
  x: CENTRE + 31 * side + 9 * head + 12.5 * eye,
  y: 57 + 3 * eye * head + 8 * nod,
})

/** How far the hands are goggles: only a face that is seen needs them. */
export const goggles = (pose: DancePose, { front }: Facing): number =>
  pose.eyeGesture * clampUnit((front - 0.28) / 0.62)

/** Both arms in the frame of the leaning upper body. */
export function hangingArms(pose: DancePose, drop: number, target?: HandTarget & { side: 1 | -1 }): Arm[] {
  const facing = facingOf(pose)
  const rings = goggles(pose, facing)
  return ARMS.map((arm) => {
    const { root, tip, side } = arm
    const length = lengthOf(arm)
    const upper = Math.atan2(root.x - tip.x, tip.y - root.y) + 0.28 * pose[arm.upper]
    const elbow = { x: root.x - Math.sin(upper) * 0.46 * length, y: root.y + Math.cos(upper) * 0.46 * length }
    const fore = upper + 0.39 * pose[arm.fore]
    let hand = {
      x: seen(elbow.x - Math.sin(fore) * 0.54 * length, facing) + 7 * side * facing.side,
      y: elbow.y + Math.cos(fore) * 0.54 * length,
    }
    if (target?.side === side) hand = toward(hand, inBodyFrame(pose, drop, target), target.amount)
    else {
      if (side > 0) hand = toward(hand, { x: 144 + 10 * pose.nod, y: 90 }, pose.mic * (1 - rings))
      if (rings > 0.025) hand = toward(hand, eyeCentre(pose, facing, side), rings)
    }
    return {
      side,
      shoulder: { x: seen(root.x, facing), y: root.y },
      elbow: { x: seen(elbow.x, facing) + 4 * side * facing.side, y: elbow.y },
      hand,
      horns: pose[arm.horns],
    }
  })
}

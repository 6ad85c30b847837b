import { dancePose } from '@/dancer/moves/danceMoves'
import { blendPoses, type DancePose, setTurn } from '@/dancer/moves/dancePose'
import { clampUnit, smootherStep } from '@/dancer/moves/easing'
import type { MoveName } from '@/dancer/moves/moveName'
import type { DanceStyle } from '@/music/tags/danceStyle'

interface PartnerFigure {
  lead: MoveName
  follow: MoveName
  /** Hands stay joined, meet on every second beat, or pass a microphone to and fro. */
  contact: 'hold' | 'accent' | 'echo'
  /** Both freeze there, in bars. */
  stopAtBar?: number
  /** The follower does it the other way round. */
  mirrorFollow?: boolean
}

const partnerChoreography: Record<DanceStyle, PartnerFigure> = {
  groove: { lead: 'disco-point', follow: 'funk-lock-roll', contact: 'hold', mirrorFollow: true },
  flow: { lead: 'sweep', follow: 'conduct', contact: 'hold', mirrorFollow: true },
  rock: { lead: 'stomp', follow: 'stomp', contact: 'accent', stopAtBar: 3 },
  metal: { lead: 'crabcore-squat', follow: 'breakdown-slam', contact: 'accent', stopAtBar: 3 },
  rap: { lead: 'cipher', follow: 'drill-sturdy', contact: 'echo', stopAtBar: 2.5 },
  minor: { lead: 'heart-hold-sway', follow: 'slow-bow', contact: 'hold', mirrorFollow: true },
  salsa: { lead: 'salsa-basic', follow: 'suzie-q', contact: 'hold', mirrorFollow: true },
  electro: { lead: 'running-man', follow: 'tutting-box', contact: 'accent', stopAtBar: 2.875, mirrorFollow: true },
  waltz: { lead: 'waltz-box', follow: 'waltz-box', contact: 'hold' },
  classical: { lead: 'ballet-plie-releve', follow: 'arabesque-balance', contact: 'hold', mirrorFollow: true },
}

interface PartnerPoseResult {
  pose: DancePose
  /** How much of it replaces the dancer's own. */
  weight: number
  /** How far the two step towards each other. */
  approach: number
  /** How firmly the hands meet, and how high, in units of the figure. */
  contact: number
  handY: number
  /** The beat of the phrase, which stands still while the two do. */
  phase: number
}

const FREEZES_FOR = 0.75

/** Time eases into the stop, stands there, and catches up. */
export const warpAtStop = (time: number, stop: number): number =>
  time < stop
    ? time + (stop - time) * smootherStep((time - stop + 0.32) / 0.32)
    : stop + (time - stop) * smootherStep((time - stop - FREEZES_FOR) / 1.4)

export const mirrorPose = (pose: DancePose): DancePose => ({
  ...pose,
  hipX: -pose.hipX,
  lean: -pose.lean,
  head: -pose.head,
  lUpper: -pose.rUpper,
  rUpper: -pose.lUpper,
  lFore: -pose.rFore,
  rFore: -pose.lFore,
  lStep: -pose.rStep,
  rStep: -pose.lStep,
  lShin: -pose.rShin,
  rShin: -pose.lShin,
  lHorns: pose.rHorns,
  rHorns: pose.lHorns,
  lLift: pose.rLift,
  rLift: pose.lLift,
  lHeel: pose.rHeel,
  rHeel: pose.lHeel,
})

/**
 * One of two neighbours.
 * @param time beats since the phrase began
 * @param side 1 leads, -1 follows
 * @param paired false for the one who is left over
 */
export function partnerPose(
  time: number,
  style: DanceStyle,
  meter: 3 | 4,
  side: 1 | -1,
  energyNow: number,
  paired = true,
): PartnerPoseResult {
  const energy = clampUnit(energyNow)
  const length = 4 * meter
  const { lead, follow, contact, stopAtBar, mirrorFollow } = partnerChoreography[style]
  const phase = stopAtBar === undefined ? time : warpAtStop(time, stopAtBar * meter)
  const weight = smootherStep(phase / meter) * smootherStep((length - phase) / meter) * smootherStep(energy / 0.36)

  // Bar by bar the turn goes from one to the other.
  const others = 0.5 - 0.5 * Math.cos((Math.PI * phase) / meter)
  const turn = side === 1 ? 1 - others : others
  const leads = contact === 'echo' ? smootherStep((turn - 0.25) / 0.5) : side === 1 ? 1 : 0
  const parts = [
    { move: lead, weight: leads },
    { move: follow, weight: 1 - leads },
  ].filter((part) => part.weight > 0)
  const poses = parts.map((part) => ({ pose: dancePose(phase, energy, part.move, 0), weight: part.weight }))
  const blended = poses.length === 1 ? poses[0]!.pose : blendPoses(poses)
  const pose = mirrorFollow && side === -1 ? mirrorPose(blended) : blended

  setTurn(pose, paired ? side * energy * (contact === 'hold' ? 0.23 : 0.12) : 0)
  pose.travel = pose.lGround = pose.rGround = pose.jump = pose.flipY = 0
  pose.flipX = 1
  pose.hipX *= 0.55
  if (paired) pose.head += side * 0.06 * energy
  if (contact === 'echo') {
    pose.mic = energy * turn
    pose.nod += 0.16 * energy * (1 - turn)
  }

  const joined = smootherStep((phase - meter) / 1.1) * smootherStep((length - meter - phase) / 1.1) * weight
  const clap = contact === 'accent' ? (0.5 + 0.5 * Math.cos(Math.PI * phase)) ** 4 : 1
  return {
    pose,
    weight,
    approach: paired ? weight * (contact === 'echo' ? 0.36 : 1) : 0,
    contact: paired && contact !== 'echo' ? joined * clap : 0,
    handY: contact === 'accent' ? 81 : 111,
    phase,
  }
}

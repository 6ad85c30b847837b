import { phraseBeats, styleMoveLists } from '@/dancer/choreography/styleMoves'
import type { StyleClockEntry } from '@/dancer/danceMoment'
import { dancePose } from '@/dancer/moves/danceMoves'
import { blendPoses, type DancePose } from '@/dancer/moves/dancePose'
import { smootherStep } from '@/dancer/moves/easing'
import type { DanceStyle } from '@/music/tags/danceStyle'

const DIFFERENT_MOVES = 4
const NEXT_MOVE_BEATS = 2

/** Where a dancer is within the style: neighbours are some phrases apart, so that each does something of his own. */
export const dancerMoveBeat = ({ style, startBeat }: StyleClockEntry, beat: number, dancerIndex: number): number =>
  Math.max(0, beat - startBeat) + (dancerIndex % DIFFERENT_MOVES) * phraseBeats(style)

/** The style's moves one after the other; each takes over from the one before in its last two beats. */
export function sequencedPose(
  dancerBeat: number,
  energy: number,
  style: DanceStyle = 'groove',
  stuntEnergy: number = energy,
): DancePose {
  const beat = Number.isFinite(dancerBeat) ? Math.max(0, dancerBeat) : 0
  const beats = phraseBeats(style)
  const phrase = Math.floor(beat / beats)
  const moves = styleMoveLists[style]
  const poseOf = (at: number) => dancePose(beat, energy, moves[at % moves.length], stuntEnergy)
  const pose = poseOf(phrase)
  const next = smootherStep(((beat % beats) - (beats - NEXT_MOVE_BEATS)) / NEXT_MOVE_BEATS)
  if (next === 0) return pose
  return blendPoses([
    { pose, weight: 1 - next },
    { pose: poseOf(phrase + 1), weight: next },
  ])
}

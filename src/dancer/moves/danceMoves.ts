import { computedPose } from '@/dancer/moves/computedMoves'
import { type DancePose, NEUTRAL_POSE } from '@/dancer/moves/dancePose'
import type { MoveName } from '@/dancer/moves/moveName'
import { isLibraryMove, sampleMove } from '@/dancer/moves/sampleMove'

/**
 * Any move at any beat.
 * @param beat any number; the moves go round
 * @param energy 0 to 1: how big the dance is
 * @param stuntEnergy lets the dancer spin from 0.38 and turn head over heels from 0.5
 */
export const dancePose = (
  beat: number,
  energy: number,
  move: MoveName = 'groove',
  stuntEnergy: number = energy,
): DancePose =>
  isLibraryMove(move)
    ? sampleMove(move, beat, energy, NEUTRAL_POSE, stuntEnergy)
    : computedPose(beat, energy, move, stuntEnergy)

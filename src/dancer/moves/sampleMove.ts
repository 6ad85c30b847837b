/*
 * Turns a keyed move into a pose: the beat is wrapped into the loop, the two keys around it are
 * eased into one another, and the difference from the base is added in proportion to the energy.
 * The turn goes separately, as an angle with its own share.
 */
import { type DancePose, dancerChannels, setTurn } from '@/dancer/moves/dancePose'
import { applyEase, clampUnit, smootherStep, wrap } from '@/dancer/moves/easing'
import { danceMoveLibrary } from '@/dancer/moves/library/danceMoveLibrary'
import type { LibraryMove } from '@/dancer/moves/moveName'

/**
 * `hasOwn` keeps inherited names such as "toString" from passing as moves.
 */
export const isLibraryMove = (name: string): name is LibraryMove => Object.hasOwn(danceMoveLibrary, name)

function turnShare(id: LibraryMove, energy: number, stuntEnergy: number): number {
  // A full spin scaled by half would end facing away and jump when the loop restarts, so it is
  // whole or absent.
  if (danceMoveLibrary[id].spinStunt) return stuntEnergy >= 0.38 ? 1 : 0
  return id === 'turn-away-gaze' ? smootherStep(energy / 0.58) : energy
}

/** A move of the library over a pose, which it leaves as it is. Less energy keeps it closer to that pose. */
export function sampleMove(
  id: LibraryMove,
  beat: number,
  energy: number,
  base: Readonly<DancePose>,
  stuntEnergy = energy,
): DancePose {
  const pose = { ...base }
  const share = clampUnit(energy)
  if (share === 0) return pose
  const { durationBeats, keys } = danceMoveLibrary[id]
  const at = wrap(beat, durationBeats)
  // At beat 0 the search finds key 0; the minimum of 1 keeps a key before it.
  const next = Math.max(
    1,
    keys.findIndex((key) => key.beat >= at),
  )
  const [from, to] = [keys[next - 1]!, keys[next]!]
  const done = applyEase((at - from.beat) / (to.beat - from.beat), to.ease)
  for (const channel of dancerChannels) {
    const a = from[channel] ?? base[channel]
    const b = to[channel] ?? base[channel]
    // With base 3, an eased value of 7 and a share of 0.5, this gives 3 + 4 * 0.5 = 5.
    pose[channel] += (a + (b - a) * done - base[channel]) * share
  }
  const [turnA, turnB] = [from.turnAngle ?? 0, to.turnAngle ?? 0]
  setTurn(pose, (turnA + (turnB - turnA) * done) * turnShare(id, share, stuntEnergy))
  return pose
}

import type { DancerChannel } from '@/dancer/moves/dancePose'
import type { MoveEase } from '@/dancer/moves/easing'
import type { DanceStyle } from '@/music/tags/danceStyle'

/** What a key doesn't name is there as in the pose that the move is danced over. */
export interface MoveKey extends Partial<Record<DancerChannel, number>> {
  beat: number
  /** How the dancer gets here from the key before. */
  ease?: MoveEase
  /** In radians; a whole turn is 2π. */
  turnAngle?: number
}

export interface DanceMove {
  /** Whose step it is; the lists of the styles decide where it is danced. */
  style: DanceStyle
  durationBeats: 4 | 6 | 8
  meter: 3 | 4
  /** Where it hits. */
  accentBeats: readonly number[]
  /** The turn is a feat for loud music: whole or not at all. */
  spinStunt?: true
  /** From beat 0 to `durationBeats`, where it begins again without a jump. */
  keys: readonly MoveKey[]
}

/** In a line: this channel isn't named. */
export const free = undefined

type Value = number | undefined
type Rest = Omit<MoveKey, 'beat'>
type Line = [
  beat: number,
  body: readonly [hipX: Value, hipY: Value, lean: Value],
  arms: readonly [lUpper: number, lFore: number, rUpper: number, rFore: number],
  feet: readonly [lStep: Value, rStep: Value],
  rest?: Rest,
]

/** One line of a move. */
export const key = (
  ...[beat, [hipX, hipY, lean], [lUpper, lFore, rUpper, rFore], [lStep, rStep], rest]: Line
): MoveKey => ({ beat, hipX, hipY, lean, lUpper, lFore, rUpper, rFore, lStep, rStep, ...rest })

/** A line at which the dancer arrives at once. */
export const snap = (...line: Line): MoveKey => ({ ...key(...line), ease: 'snap' })

/** The same once more at another beat: held, or to begin again. */
export const again = (from: MoveKey, beat: number, rest: Rest = {}): MoveKey => ({
  ...from,
  ease: undefined,
  beat,
  ...rest,
})

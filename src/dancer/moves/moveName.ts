import type { computedMoves } from '@/dancer/moves/computedMoves'
import type { danceMoveLibrary } from '@/dancer/moves/library/danceMoveLibrary'

/** Moves that are computed from the beat. */
export type ComputedMove = keyof typeof computedMoves

/** Moves that are keyed by hand, in `library/`. */
export type LibraryMove = keyof typeof danceMoveLibrary

export type MoveName = ComputedMove | LibraryMove

import { joinList } from '@/core/joinList'

/** Told when an account ends: everything bound to it forgets it, before the next one signs in. */
export const accountReset = joinList<() => void>()

/** What happens, one after the other, when the user signs out. A step that fails doesn't keep him signed in. */
export const signOutSteps = joinList<() => unknown>()

let generation = 0

/** Work begun for an account compares it after each wait, and drops its result when it moved. */
export const accountGeneration = (): number => generation
export const nextAccountGeneration = (): number => ++generation

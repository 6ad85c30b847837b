import { signal } from '@/core/signal'

/** Whoever has touched nothing for so long may have left the computer, with the chat open and in front. */
const AWAY_MS = 2 * 60_000
const SIGNS = ['pointermove', 'pointerdown', 'keydown', 'input', 'wheel'] as const

let lastSignAt = Date.now()
const returns = signal<[]>()

export const isUserAway = (): boolean => Date.now() - lastSignAt > AWAY_MS

/** It rang since then, and he touched nothing: nobody is there. */
export function noteUnheard(since: number): void {
  if (lastSignAt < since) lastSignAt = -Infinity
}

/** He has just written on another device of his: whatever stands open here, nobody looks at it until he is back. */
export const noteWrittenElsewhere = (): void => void (lastSignAt = -Infinity)

/** Told when somebody may look at the page anew: of the first sign after he was away, and when he comes to the window. */
export const onUserBack = returns.subscribe

function noteSign(comesBack = isUserAway()): void {
  lastSignAt = Date.now()
  if (comesBack) returns.tell()
}

if (typeof window !== 'undefined') {
  for (const type of SIGNS) window.addEventListener(type, () => noteSign(), { capture: true, passive: true })
  // Whoever unlocks his phone, or comes back to the window, reads before he touches anything.
  window.addEventListener('focus', () => noteSign(true))
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') noteSign(true)
  })
}

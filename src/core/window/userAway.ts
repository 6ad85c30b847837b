import { signal } from '@/core/signal'

/** Whoever has touched nothing for so long may have left the computer, with the chat open and in front. */
const AWAY_MS = 2 * 60_000
const SIGNS = ['pointermove', 'pointerdown', 'keydown', 'input', 'wheel'] as const

let lastSignAt = Date.now()
const returns = signal<[]>()

export const isUserAway = (): boolean => Date.now() - lastSignAt > AWAY_MS

/** Told of the first sign of somebody who was away. */
export const onUserBack = returns.subscribe

function noteSign(): void {
  const wasAway = isUserAway()
  lastSignAt = Date.now()
  if (wasAway) returns.tell()
}

if (typeof window !== 'undefined') {
  for (const type of SIGNS) window.addEventListener(type, noteSign, { capture: true, passive: true })
  // Whoever unlocks his phone, or comes back to the window, reads before he touches anything.
  window.addEventListener('focus', noteSign)
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') noteSign()
  })
}

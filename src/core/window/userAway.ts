import { signal } from '@/core/signal'

/** Whoever has touched nothing for so long may have left the computer, with the chat open and in front. */
const AWAY_MS = 2 * 60_000
const SIGNS = ['keydown', 'input', 'wheel', 'pointercancel'] as const
const HAND = ['pointermove', 'pointerdown', 'pointerup'] as const
/** A mouse that has come to something seldom waits longer before it presses. */
const RESTS_MS = 1000
/** A phone's click comes later than the finger is lifted. */
const CLICKED_MS = 100
/** Whoever has marked words, or opened a menu at them, goes on with what stands there. */
const HANDLES_MS = 5000

let lastSignAt = Date.now()
const returns = signal<[]>()

/** He has come to the window, perhaps with the very press that he means for what he saw there. */
let isArriving = false

export const isUserAway = (): boolean => isArriving || Date.now() - lastSignAt > AWAY_MS

/** It rang since then, and he touched nothing: nobody is there. */
export function noteUnheard(since: number): void {
  if (lastSignAt < since) lastSignAt = -Infinity
}

/**
 * He has written on another device of his: what comes to an open chat here stays unread until he touches something. We may
 * hear of it late, when he has long come back: a text that stays unread before his eyes is better than one read unseen.
 */
export const noteWrittenElsewhere = (): void => void (lastSignAt = -Infinity)

/** Told when somebody may look at the page anew: once he is back after he was away, and when he comes to the window. */
export const onUserBack = returns.subscribe

let resting: ReturnType<typeof setTimeout> | undefined
/** Whether he has pressed something since he came. What was marked before that tells nothing. */
let hasPressed = false

const isHandling = (): boolean =>
  hasPressed && (document.getSelection()?.isCollapsed === false || document.querySelector('[role=menu]') !== null)

function noteSign(): void {
  const comesBack = isUserAway()
  clearTimeout(resting)
  isArriving = false
  hasPressed = false
  lastSignAt = Date.now()
  if (comesBack) returns.tell()
}

function restsFor(ms: number): void {
  clearTimeout(resting)
  resting = setTimeout(noteSign, isHandling() ? HANDLES_MS : ms)
}

/**
 * Whoever comes back may be about to press what he sees, and the list of texts moves once he is back: so he is only when he
 * has pressed it, or his hand rests. Whoever scrolls is back at once, and begins where the list has gone.
 */
function noteHand({ type, buttons }: PointerEvent): void {
  if (!isUserAway()) return noteSign()
  if (buttons) {
    hasPressed = true
    clearTimeout(resting)
  } else restsFor(type === 'pointerup' ? CLICKED_MS : RESTS_MS)
}

if (typeof window !== 'undefined') {
  for (const type of SIGNS) window.addEventListener(type, noteSign, { capture: true, passive: true })
  for (const type of HAND) window.addEventListener(type, noteHand, { capture: true, passive: true })
  window.addEventListener('focus', () => {
    isArriving = true
    restsFor(CLICKED_MS)
  })
  // Whoever unlocks his phone reads before he touches anything.
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState !== 'visible') return
    isArriving = true
    noteSign()
  })
}

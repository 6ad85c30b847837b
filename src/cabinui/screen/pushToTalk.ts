import { type MouseEvent, type PointerEvent, useEffect, useState } from 'react'
import { HOLD_TO_TALK } from '@/cabinui/voiceTitles'
import { cabinSession } from '@/cabins/ports'
import { showToast } from '@/core/notify/toast'

const CONTROL = '[data-push-to-talk]'
const TYPING =
  'input, textarea, select, button, summary, a[href], [role="listbox"], [role="menuitem"], [role="dialog"], [contenteditable]:not([contenteditable="false"])'

/** Whether the space bar already means something where the focus is. */
const isTypingTarget = (target: EventTarget | null): boolean =>
  target instanceof Element && !target.closest(CONTROL) && target.closest(TYPING) !== null

/** One hold at a time, by key or by finger: its end never leaves the microphone on. */
function talkSwitch() {
  let held = false
  const press = () => {
    if (held) return
    held = true
    cabinSession.pttDown()
  }
  const release = () => {
    if (!held) return
    held = false
    cabinSession.pttUp()
  }
  return { isHeld: () => held, press, release }
}

type TalkSwitch = ReturnType<typeof talkSwitch>

function followSpace(talk: TalkSwitch): () => void {
  const ends = new AbortController()
  const { signal } = ends
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.code !== 'Space') return
    if (!talk.isHeld() && (event.repeat || isTypingTarget(event.target))) return
    event.preventDefault()
    talk.press()
  }
  window.addEventListener('keydown', onKeyDown, { signal })
  window.addEventListener('keyup', ({ code }) => code === 'Space' && talk.release(), { signal })
  window.addEventListener('blur', talk.release, { signal })
  document.addEventListener('visibilitychange', () => document.hidden && talk.release(), { signal })
  return () => {
    ends.abort()
    talk.release()
  }
}

/** So short a press is meant to switch the microphone on, and a finger sees no title. */
const TAP_MS = 250
let pressedAt = 0

const whileHeld = (talk: TalkSwitch) => ({
  'data-push-to-talk': '',
  'data-each-press': '',
  onPointerDown(event: PointerEvent<HTMLButtonElement>) {
    if (event.button !== 0) return
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
    pressedAt = event.timeStamp
    talk.press()
  },
  onPointerUp({ pointerType, timeStamp }: PointerEvent) {
    talk.release()
    if (pointerType === 'touch' && timeStamp - pressedAt < TAP_MS) showToast(HOLD_TO_TALK, { brief: true })
  },
  onPointerCancel: talk.release,
  onPointerLeave: talk.release,
  // A long press on a phone asks for a menu.
  onContextMenu: (event: { preventDefault: () => void }) => event.preventDefault(),
})

/**
 * For the bar whose buttons one presses while talking. A pressed button would keep the focus, and the space bar would
 * press it again: who has just switched his camera off would show himself when he wants to speak.
 */
export function leaveNoFocus(event: MouseEvent): void {
  if (!event.currentTarget.contains(event.target as Node)) return // in a panel that one of the buttons opened
  event.preventDefault()
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}

/** While `on`, the space bar talks as long as it is held, and so does the button that gets these properties. */
export function usePushToTalk(on: boolean) {
  const [talk] = useState(talkSwitch)
  useEffect(() => (on ? followSpace(talk) : undefined), [on, talk])
  return on ? whileHeld(talk) : undefined
}

/** The same for a button that stands beside other screens, where the space bar types. */
export function useHoldToTalk(on: boolean) {
  const [talk] = useState(talkSwitch)
  useEffect(() => (on ? talk.release : undefined), [on, talk])
  return on ? whileHeld(talk) : undefined
}

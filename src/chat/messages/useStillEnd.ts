import { useEffect, useMemo, useState } from 'react'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIdentity } from '@/core/session/messageOrder'
import { HANDLES_MS } from '@/core/window/userAway'

const HANDS = ['pointerdown', 'pointerup', 'pointercancel', 'keydown']

const isMarked = () => getSelection()?.isCollapsed === false

/**
 * Whoever marks words with the mouse would mark, and copy, also what slides under it. So what comes at the end waits while
 * he presses the texts, and then until he has copied what he marked, or turns to something else.
 */
export function useStillEnd(messages: readonly ChatMessage[]) {
  /** The last text that he saw as he pressed. */
  const [held, hold] = useState<{ last: string }>()
  useEffect(() => {
    if (!held) return undefined
    const listeners = new AbortController()
    const options = { capture: true, signal: listeners.signal }
    let timer: ReturnType<typeof setTimeout> | undefined
    const letGo = () => hold(undefined)
    const onHand = (event: Event) => {
      const goesOn = event.type === 'pointerup' || ('button' in event && event.button === 2) // that opens the menu
      clearTimeout(timer)
      // The click comes first, and may take the mark away.
      timer = setTimeout(() => {
        if (goesOn && isMarked()) timer = setTimeout(letGo, HANDLES_MS)
        else letGo()
      })
    }
    const onMark = () => {
      if (timer !== undefined && !isMarked()) letGo()
    }
    for (const type of HANDS) window.addEventListener(type, onHand, options)
    document.addEventListener('selectionchange', onMark, options)
    return () => {
      clearTimeout(timer)
      listeners.abort()
    }
  }, [held])

  const end = held ? messages.findLastIndex((message) => messageIdentity(message) === held.last) + 1 : 0
  const shown = useMemo(() => (end > 0 && end < messages.length ? messages.slice(0, end) : messages), [messages, end])
  const onPointerDown = ({ pointerType, button }: { pointerType: string; button: number }) => {
    const last = shown.at(-1)
    if (pointerType === 'mouse' && button === 0 && last) hold({ last: messageIdentity(last) })
  }
  return { shown, isHeld: held !== undefined, onPointerDown }
}

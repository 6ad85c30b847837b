import { useEffect, useMemo, useState } from 'react'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIdentity } from '@/core/session/messageOrder'

/** Whoever marks words with the mouse would mark also what slides under it: until he lets go, what comes at the end waits. */
export function useStillEnd(messages: readonly ChatMessage[]) {
  /** The last text that he saw as he pressed. */
  const [held, hold] = useState<{ last: string }>()
  useEffect(() => {
    if (!held) return undefined
    const listeners = new AbortController()
    const letGo = () => void setTimeout(() => hold(undefined)) // the click comes first
    for (const type of ['pointerup', 'pointercancel', 'dragend'])
      window.addEventListener(type, letGo, { capture: true, signal: listeners.signal })
    return () => listeners.abort()
  }, [held])

  const end = held ? messages.findLastIndex((message) => messageIdentity(message) === held.last) + 1 : 0
  const shown = useMemo(() => (end > 0 && end < messages.length ? messages.slice(0, end) : messages), [messages, end])
  const onPointerDown = ({ pointerType, button }: { pointerType: string; button: number }) => {
    const last = shown.at(-1)
    if (pointerType === 'mouse' && button === 0 && last) hold({ last: messageIdentity(last) })
  }
  return { shown, isHeld: held !== undefined, onPointerDown }
}

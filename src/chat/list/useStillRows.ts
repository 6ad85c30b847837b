import { useEffect, useEffectEvent, useState } from 'react'
import { inOrderOf } from '@/core/inOrderOf'

/**
 * No browser clicks what changes places between a mouse's press and its release: nothing would open, and the next words
 * would go to the chat that was open. So the chats keep their order while one of them is pressed.
 */
export function useStillRows<T extends { jid: string }>(chats: T[]): T[] {
  const [held, hold] = useState<T[]>()
  const rows = held ? inOrderOf(held, chats, 'jid') : chats
  const onPointer = useEffectEvent(({ type, target }: Event) => {
    if (type !== 'pointerdown') setTimeout(hold, 0, undefined) // the click comes first
    else if (target instanceof Element && target.closest('.chat-row')) hold(rows)
  })
  useEffect(() => {
    const listeners = new AbortController()
    for (const type of ['pointerdown', 'pointerup', 'pointercancel'])
      window.addEventListener(type, (event) => onPointer(event), { capture: true, signal: listeners.signal })
    return () => listeners.abort()
  }, [])
  return rows
}

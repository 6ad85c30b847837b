import { useEffect, useState } from 'react'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIdentity } from '@/core/session/messageOrder'
import { onEscape } from '@/core/window/shortcuts'

type Part = 'reactions' | 'readers'

/** What acts in the list, apart from smileys. Whoever only wants to put these away may well hit it. */
const OTHER_DEEDS = '[role="log"] :is(a, button, img, video):not(.quick-reactions *, .reactions *)'

/** What is open in one row, of all rows: its quick reactions or its readers. */
export function useOpenInRow() {
  const [open, setOpen] = useState<{ part: Part; key: string }>()
  const close = () => setOpen(undefined)

  // Any press elsewhere closes it; presses on messages don't get as far as the window.
  useEffect(() => {
    if (!open) return
    const onClick = () => setOpen(undefined)
    const onPress = (event: MouseEvent) => {
      const isOn = event.target instanceof Element && event.target.closest(OTHER_DEEDS)
      if (open.part !== 'reactions' || event.detail === 0 || !isOn) return
      event.preventDefault()
      event.stopPropagation()
      setOpen(undefined)
    }
    window.addEventListener('click', onClick)
    window.addEventListener('click', onPress, { capture: true })
    const stopEscape = onEscape(onClick)
    return () => {
      window.removeEventListener('click', onClick)
      window.removeEventListener('click', onPress, { capture: true })
      stopEscape()
    }
  }, [open])

  return {
    anything: open !== undefined,
    keyOf: (part: Part) => (open?.part === part ? open.key : undefined),
    toggle: (part: Part, message: ChatMessage) => {
      const key = messageIdentity(message)
      setOpen(open?.part === part && open.key === key ? undefined : { part, key })
    },
    close,
  }
}

import { useLayoutEffect, useRef } from 'react'
import { resizeChatList } from '@/chat/list/resizeChatList'

/** The edge between the chat list and the open chat. `resizeChatList` keeps its values. */
export function ListSeparator({ account }: { account: string }) {
  const ref = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const separator = ref.current
    const list = separator?.parentElement
    const shell = list?.closest<HTMLElement>('.app-shell')
    return separator && list && shell ? resizeChatList({ account, list, separator, shell }) : undefined
  }, [account])
  return (
    <div
      ref={ref}
      className="chat-list-separator"
      role="separator"
      aria-orientation="vertical"
      aria-label="Ширина списка диалогов"
      title="Ширина списка – стрелки, Home и End"
    />
  )
}

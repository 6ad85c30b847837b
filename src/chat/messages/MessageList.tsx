import { Fragment, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { dayLabel } from '@/chat/list/timeLabels'
import { isFollowUp, startsNewDay } from '@/chat/messages/listModel'
import { MessageRow, type RowChat } from '@/chat/messages/MessageRow'
import { SCROLL_TO_BOTTOM } from '@/chat/text/chatEvents'
import { withoutHiddenMessages } from '@/core/protocol/hiddenBody'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoom } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { messageIdentity } from '@/core/session/messageOrder'
import { useSession } from '@/core/session/sessionStore'
import './messages.css'

interface MessageListProps {
  messages: ChatMessage[]
  peerJid: string
  /** Offers the ways to send a text that encryption holds back. */
  onTrustRequired?: (peer: string, message: ChatMessage) => void
}

const STICKY_PX = 80

export function MessageList({ messages, peerJid, onTrustRequired }: MessageListProps) {
  const visible = useMemo(() => withoutHiddenMessages(messages), [messages])
  const inRoom = useSession((session) => isRoom(findContact(session.contacts, peerJid)))
  const chat = useMemo<RowChat>(
    () => ({ peer: peerJid, isRoom: inRoom, onTrustRequired }),
    [peerJid, inRoom, onTrustRequired],
  )
  const area = useRef<HTMLDivElement>(null)
  const sticks = useRef(true)

  useLayoutEffect(() => {
    const element = area.current
    if (element && sticks.current) element.scrollTop = element.scrollHeight
  }, [visible])

  useEffect(() => {
    const toBottom = () => {
      sticks.current = true
      area.current?.scrollTo({ top: area.current.scrollHeight })
    }
    window.addEventListener(SCROLL_TO_BOTTOM, toBottom)
    return () => window.removeEventListener(SCROLL_TO_BOTTOM, toBottom)
  }, [])

  return (
    <div
      ref={area}
      className="msgs"
      role="log"
      aria-label="Сообщения"
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) =>
        (sticks.current = scrollHeight - scrollTop - clientHeight < STICKY_PX)
      }
    >
      {visible.length === 0 && <p className="msgs-empty">Нет сообщений – напишите первым</p>}
      {visible.map((message, index) => {
        const previous = visible[index - 1]
        return (
          <Fragment key={messageIdentity(message)}>
            {startsNewDay(message, previous) && <div className="msgs-day">{dayLabel(message.ts)}</div>}
            <MessageRow chat={chat} message={message} followUp={isFollowUp(message, previous)} />
          </Fragment>
        )
      })}
    </div>
  )
}

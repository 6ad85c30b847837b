import { useEffect, useState } from 'react'
import { retryQuietly } from '@/chat/actions/sendAgain'
import type { RowChat } from '@/chat/messages/rowContract'
import { NoticeBlock } from '@/chat/messages/RowNotices'
import { userErrorText } from '@/core/errorText'
import type { ChatMessage } from '@/core/session/chatMessage'
import type { WaitingChange } from '@/xmpp/outbox/outboxStore'

/** The messages with the texts that the user gave them, also where the others don't have these yet. */
export function withWaitingEdits(
  messages: readonly ChatMessage[],
  changes: Readonly<Record<string, WaitingChange>>,
): readonly ChatMessage[] {
  const edited = (message: ChatMessage): ChatMessage => {
    const { change, error } = (message.mine && changes[message.id]) || {}
    if (change?.kind !== 'edit' || message.retracted) return message
    return { ...message, body: change.body, edited: true, receipt: 'sending', sendError: error }
  }
  return Object.keys(changes).length > 0 ? messages.map(edited) : messages
}

/** Nearly every deletion is done before anybody could read that it isn't. */
const PATIENCE_MS = 1000

interface DeletionNoticeProps {
  chat: RowChat
  message: ChatMessage
  waiting: WaitingChange
}

/** Says at a message that the others still have it. */
export function DeletionNotice({ chat, message, waiting }: DeletionNoticeProps) {
  const [isLate, setLate] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), PATIENCE_MS)
    return () => clearTimeout(timer)
  }, [])
  if (waiting.phase === 'failed')
    return (
      <NoticeBlock
        note={`Не удалено у ${chat.isRoom ? 'остальных' : 'собеседника'}. ${userErrorText(waiting.error)}`}
        icon="trash"
        onPress={() => retryQuietly(message.id, chat.peer)}
      >
        Удалить снова
      </NoticeBlock>
    )
  return isLate && <p role="note">Ещё не удалено у {chat.isRoom ? 'остальных' : 'собеседника'} – удалим сами</p>
}

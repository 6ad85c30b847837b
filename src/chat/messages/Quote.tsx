import type { KeyboardEvent, MouseEvent } from 'react'
import { useNameInRoom } from '@/chat/messages/Nick'
import { quotedText, replyAuthorLabel } from '@/chat/messages/replyAuthor'
import type { MessageRowProps } from '@/chat/messages/rowContract'
import { shownNick } from '@/core/incomingBounds'
import { conversationKey } from '@/core/jid'
import { shortAuthor } from '@/core/session/roomAuthor'
import { findQuoted } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'

/** What a message answers, and the way there. */
export function Quote({ chat, message }: Pick<MessageRowProps, 'chat' | 'message'>) {
  const { replyToId = '', replyToFrom = '' } = message
  const quoted = useSession(({ messages }) =>
    findQuoted(messages[conversationKey(chat.account, chat.peer)] ?? [], replyToId, replyToFrom),
  )
  // In a room the address names no more than the room: the quoted message itself knows its author.
  const name = useNameInRoom(chat.peer, quoted)
  const inRoom = quoted && name === quoted.mucNick ? shortAuthor(quoted) : name
  // Whoever answers names the author at will: he could put his own words into the user's mouth.
  const named = quoted && (quoted.mine ? 'Вы' : chat.isRoom ? inRoom : chat.peerName)
  const author = named || replyAuthorLabel(replyToFrom, chat)
  const show = (event: MouseEvent | KeyboardEvent) => {
    event.stopPropagation()
    event.preventDefault()
    chat.actions.showQuoted(message)
  }
  return (
    <div
      className="msg-quote"
      role="button"
      tabIndex={-1} // forty of them would stand between the field and all else: see walkMessages
      title="Перейти к сообщению"
      onClick={show}
      onKeyDown={(event) => {
        if (event.key === 'Enter' || event.key === ' ') show(event)
      }}
    >
      <strong>{shownNick(author)}</strong>
      <span>{quotedText(message, quoted)}</span>
    </div>
  )
}

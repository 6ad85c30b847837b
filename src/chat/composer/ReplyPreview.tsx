import { useEffect } from 'react'
import type { ReplyDraft } from '@/chat/drafts/replyDraft'
import { chatName, givenName, useNames } from '@/core/chatprefs/chatName'
import { shownNick } from '@/core/incomingBounds'
import { writerOf } from '@/core/session/chatMessage'
import { contentPreview } from '@/core/session/messagePreview'
import { useSession } from '@/core/session/sessionStore'
import { asItStands } from '@/core/session/storedMessages'
import { onEscape } from '@/core/window/shortcuts'
import { IconButton } from '@/look/controls/IconButton'

const SHOWN_LENGTH = 140

/** The message being answered, above the answer. */
export function ReplyPreview({ to, reply, onCancel }: { to: string; reply: ReplyDraft; onCancel: () => void }) {
  const answered = useSession(() => asItStands(to, reply))
  const { body, from, mine, mucNick, mediaKind = 'text' } = answered
  const author = useNames(() => (mucNick ? givenName(writerOf(reply)) || mucNick : chatName(from)))
  useEffect(() => onEscape(() => document.activeElement?.closest('.composer') && onCancel()), [onCancel])
  return (
    <div className="composer-reply">
      <div>
        <strong>Ответ {mine ? 'себе' : shownNick(author)}</strong>
        <span className="ui-cut">{mediaKind === 'text' ? body.slice(0, SHOWN_LENGTH) : contentPreview(answered)}</span>
      </div>
      <IconButton icon="close" label="Отменить" size={16} data-farewell onClick={onCancel} />
    </div>
  )
}

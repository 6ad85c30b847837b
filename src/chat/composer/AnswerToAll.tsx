import type { ReplyDraft } from '@/chat/drafts/replyDraft'
import { isWhisper } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { Icon } from '@/look/icons/Icon'

/** Who was written to alone may take the group for a chat of two. Without a quote one answers what came last. */
export function AnswerToAll({ to, reply }: { to: string; reply: ReplyDraft | null }) {
  const answered = useSession(() => reply ?? messagesWith(to).at(-1))
  if (!answered || !isWhisper(answered)) return null
  return (
    <p className="composer-plain">
      <Icon name="warning" size={16} />
      Ответ увидит вся группа
    </p>
  )
}

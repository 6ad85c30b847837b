import { chatDraftTime, getChatDraft, setChatDraftDeferred } from '@/chat/drafts/chatDrafts'
import { requestComposerFocus } from '@/chat/text/chatEvents'
import { openPromptDialog } from '@/core/ask/prompt'
import { userErrorText } from '@/core/errorText'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { captureSession } from '@/xmpp/client/captureSession'
import { correctMessage } from '@/xmpp/actions/editAndRetract'

/** Asks for a new text of an own message and sends it. What is refused, or left by a slip, can be taken up again. */
export function editMessage(peer: string, message: ChatMessage, taken?: string): void {
  const { id, body, editedAt = 0 } = message
  const draft = `edit:${id}`
  /** A phone may throw the program out in the middle of it. */
  const kept = chatDraftTime(draft) > editedAt ? getChatDraft(draft) : ''
  const { sameAccount } = captureSession()
  const offer = (why: string, label: string, changed: string, sticky = false) => {
    const takeUp = () => {
      if (sameAccount()) editMessage(peer, message, changed)
    }
    showToast(why, { sticky, action: { label, onClick: takeUp } })
  }
  openPromptDialog({
    title: 'Изменить сообщение',
    initial: body,
    begun: taken ?? (kept || body),
    multiline: true,
    submitLabel: 'Сохранить',
    onLeft: (changed) => offer('Правка не сохранена', 'Вернуть', changed),
    onText: (changed) => setChatDraftDeferred(draft, changed),
    onSubmit(text) {
      const changed = text.trim()
      if (!changed || changed === body) return
      try {
        correctMessage(peer, id, changed)
      } catch (error) {
        offer(userErrorText(error), 'Исправить', changed, true)
        requestComposerFocus()
      }
    },
  })
}

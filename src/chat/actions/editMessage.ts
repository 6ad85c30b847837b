import { requestComposerFocus } from '@/chat/text/chatEvents'
import { openPromptDialog } from '@/core/ask/prompt'
import { userErrorText } from '@/core/errorText'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { captureSession } from '@/xmpp/client/captureSession'
import { correctMessage } from '@/xmpp/actions/editAndRetract'

/** Asks for a new text of an own message and sends it. What is refused, or left by a slip, can be taken up again. */
export function editMessage(peer: string, message: ChatMessage, begun = message.body): void {
  const { id, body } = message
  const { sameAccount } = captureSession()
  const offer = (why: string, label: string, changed: string, sticky = false) => {
    const takeUp = () => {
      if (sameAccount()) editMessage(peer, message, changed)
    }
    showToast(why, { sticky, action: { label, onClick: takeUp } })
  }
  openPromptDialog({
    title: 'Изменить сообщение',
    initial: begun,
    multiline: true,
    submitLabel: 'Сохранить',
    onLeft: (changed) => changed !== body && offer('Правка не сохранена', 'Вернуть', changed),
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

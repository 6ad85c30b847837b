import { requestComposerFocus } from '@/chat/text/chatEvents'
import { openPromptDialog } from '@/core/ask/prompt'
import { userErrorText } from '@/core/errorText'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { captureSession } from '@/xmpp/client/captureSession'
import { correctMessage } from '@/xmpp/actions/editAndRetract'

/** Asks for a new text of an own message and sends it. What is refused can be taken up again. */
export function editMessage(peer: string, message: ChatMessage, begun = message.body): void {
  const { id, body } = message
  openPromptDialog({
    title: 'Изменить сообщение',
    initial: begun,
    multiline: true,
    submitLabel: 'Сохранить',
    onSubmit(text) {
      const changed = text.trim()
      if (!changed || changed === body) return
      const { sameAccount } = captureSession()
      try {
        correctMessage(peer, id, changed)
      } catch (error) {
        const takeUp = () => {
          if (sameAccount()) editMessage(peer, message, changed)
        }
        showToast(userErrorText(error), { sticky: true, action: { label: 'Исправить', onClick: takeUp } })
        requestComposerFocus()
      }
    },
  })
}

import { requestComposerFocus } from '@/chat/text/chatEvents'
import { openPromptDialog } from '@/core/ask/prompt'
import { userErrorText } from '@/core/errorText'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { correctMessage } from '@/xmpp/actions/editAndRetract'

/** Asks for a new text of an own message and sends it. */
export function editMessage(peer: string, { id, body }: ChatMessage): void {
  openPromptDialog({
    title: 'Изменить сообщение',
    initial: body,
    multiline: true,
    submitLabel: 'Сохранить',
    onSubmit(text) {
      const changed = text.trim()
      if (!changed || changed === body) return
      correctMessage(peer, id, changed).catch((error: unknown) => {
        showToast(userErrorText(error))
        requestComposerFocus()
      })
    },
  })
}

import { confirmAction } from '@/core/ask/confirm'
import { userErrorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { captureSession } from '@/xmpp/client/captureSession'
import { sendTextWithoutOmemo } from '@/xmpp/sending/plainText'
import { retryChatMessage } from '@/xmpp/sending/retryMessage'

/** Tries a message that failed once more. Its bubble says how that ends. */
export function retryQuietly(id: string, peer: string): void {
  retryChatMessage(id, peer).catch((error: unknown) => log.warn('msg', 'resend failed', error))
}

export function resendMessage({ id, to, sendError }: ChatMessage): void {
  showToast(sendError ? `Отправляем снова. Было: ${sendError}` : 'Отправляем снова')
  retryQuietly(id, to)
}

/** Lets the server read this one message. `isCurrent`: the list still shows the same chat. */
export async function sendWithoutEncryption(message: ChatMessage, isCurrent: () => boolean): Promise<void> {
  const { sameAccount } = captureSession()
  const agreed = await confirmAction(
    'Сервер сможет прочитать текст этого сообщения. Отправить его без сквозного шифрования?',
    'Отправить без шифрования',
    { danger: true },
  )
  if (!agreed || !isCurrent() || !sameAccount()) return
  try {
    await sendTextWithoutOmemo(message)
  } catch (error) {
    showToast(userErrorText(error, 'Не удалось отправить сообщение'), { sticky: true })
  }
}

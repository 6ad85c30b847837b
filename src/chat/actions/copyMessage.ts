import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'

export async function copyQuietly(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
  } catch {
    showToast('Не удалось скопировать')
  }
}

/** An attachment is copied as its link. */
export const copyMessageText = ({ mediaKind, mediaUrl, body }: ChatMessage): Promise<void> =>
  copyQuietly(mediaUrl && mediaKind && mediaKind !== 'text' ? mediaUrl : body)

import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { copyTextQuietly } from '@/core/window/copyText'

export async function copyOrTell(text: string): Promise<void> {
  if (!(await copyTextQuietly(text))) showToast('Не удалось скопировать')
}

/** An attachment is copied as its link. */
export const copyMessageText = ({ mediaKind, mediaUrl, body }: ChatMessage): Promise<void> =>
  copyOrTell(mediaUrl && mediaKind && mediaKind !== 'text' ? mediaUrl : body)

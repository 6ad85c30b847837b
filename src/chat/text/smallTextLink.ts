import type { ChatMessage } from '@/core/session/chatMessage'

/** Whether a file message is only a web link to a small text, which shows as a link and not as a file. */
export function isSmallTextLink({ mediaKind, mediaUrl, body, fileSize, mime }: ChatMessage): boolean {
  if (mediaKind !== 'file' || !/^https?:\/\//i.test((mediaUrl || body).trim())) return false
  return !(fileSize && fileSize > 0) && (!mime || /^text\//i.test(mime) || mime === 'application/octet-stream')
}

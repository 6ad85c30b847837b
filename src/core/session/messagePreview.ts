import { isHiddenMessage } from '@/core/protocol/hiddenBody'
import type { ChatMessage } from '@/core/session/chatMessage'
import { namedAuthor } from '@/core/session/roomAuthor'
import { DELETED } from '@/core/session/withoutQuotes'

const PREVIEW_LENGTH = 80

/** What the message says or holds, in one line. */
export function contentPreview(message: Pick<ChatMessage, 'body' | 'mediaKind' | 'fileName'>): string {
  switch (message.mediaKind) {
    case 'sticker':
      return '🎟 Стикер'
    case 'videonote':
      return '💩 Кака'
    case 'image':
      return '🖼 Фото'
    case 'video':
      return '🎬 Видео'
    case 'audio':
      return '🎤 Голосовое'
    case 'file':
      return `📎 ${message.fileName || 'Файл'}`
    default:
      return message.body.slice(0, PREVIEW_LENGTH)
  }
}

/** The message's line in the chat list. */
export function messagePreviewText(message: ChatMessage): string {
  if (isHiddenMessage(message)) return ''
  if (message.retracted) return `🗑 ${DELETED}`
  if (message.omemoError) return '🔒 Не удалось расшифровать'
  const author = message.mine ? 'Вы: ' : message.mucNick ? `${namedAuthor(message)}: ` : ''
  return author + contentPreview(message)
}

import type { ChatMessage } from '@/core/session/chatMessage'
import { contentPreview } from '@/core/session/messagePreview'

const OMEMO_NOTICE = 'I sent you an OMEMO'

export const isOmemoNotice = (text: string): boolean => text.startsWith(OMEMO_NOTICE)

/** Shown instead of sender and text while others see the screen. */
export const HIDDEN_FROM_VIEWERS = {
  title: 'Tremzor',
  body: 'Новое сообщение. Пока виден ваш экран, текст скрыт.',
}

/** What a refused device writes, like a stolen phone, would pass for its owner's words. */
export const FROM_REFUSED = 'Недоверенное устройство · возможна подмена'

const LONGEST = 120

/** The text of a notification: a file by the words of the chat list, never a link or a notice about encryption. */
export function notificationText(message: Pick<ChatMessage, 'body' | 'mediaKind' | 'fileName' | 'omemoError'>): string {
  const text = message.body.trim()
  if (!text || isOmemoNotice(text) || message.omemoError) return 'Новое сообщение'
  const { mediaKind = 'text' } = message
  return (mediaKind === 'text' ? text : contentPreview({ ...message, body: text })).slice(0, LONGEST)
}

/** What a chat's notice says of one message. */
export interface NoticeLine {
  /** The message's. */
  id?: string
  says: string
}

/** The lines after one message was corrected, or deleted: it says nothing then. */
export const changeLine = (lines: readonly NoticeLine[], id: string, says: string): readonly NoticeLine[] =>
  says ? lines.map((line) => (line.id === id ? { id, says } : line)) : lines.filter((line) => line.id !== id)

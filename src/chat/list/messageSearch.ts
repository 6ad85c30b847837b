import { isHiddenMessage } from '@/core/protocol/hiddenBody'
import { FALLBACK_BODY, CLOSED_HINTS, OMEMO_UI_HINT } from '@/core/protocol/omemoElements'
import { searchForm } from '@/core/searchForm'
import type { ChatMessage } from '@/core/session/chatMessage'

interface SearchableText {
  field: 'body' | 'fileName'
  text: string
}

/** What stands for a message that didn't open says nothing about its text. */
const PLACEHOLDERS = new Set<string>([
  FALLBACK_BODY,
  OMEMO_UI_HINT,
  ...Object.values(CLOSED_HINTS),
  '🔒 Сообщение пока не открылось.',
  '🔒 Это сообщение не открылось. Приложение уже налаживает связь – напишите ещё раз, дальше будет видно.',
])
const MEDIA_DESCRIPTOR = 'urn:tremzor:media:1\n'
const WEB_LINK = /https?:\/\/[^\s<>"']+/gi
const MEDIA_LINK = /aesgcm:[^\s<>"']*/gi
const GAPS = /[\s\p{Cc}]+/gu

export const searchableText = (text: string): string => text.replace(MEDIA_LINK, ' ').replace(GAPS, ' ').trim()

export const normalizeSearchQuery = (query: string): string => searchForm(query.trim().replace(/\s+/g, ' '))

/** The texts of a message that a search may find: never links into the file service. */
export function searchableMessageTexts(message: ChatMessage): SearchableText[] {
  const { body, mediaKind, mediaUrl, fileName } = message
  if (message.retracted || message.omemoError || typeof body !== 'string') return []
  if (PLACEHOLDERS.has(body.trim()) || body.startsWith(MEDIA_DESCRIPTOR) || isHiddenMessage(message)) return []
  const isMedia = mediaKind !== 'text' && (mediaKind !== undefined || (mediaUrl && body.trim() === mediaUrl.trim()))
  const texts: SearchableText[] = [
    { field: 'body', text: searchableText(isMedia ? body.replace(WEB_LINK, ' ') : body) },
    { field: 'fileName', text: searchableText(fileName ?? '') },
  ]
  return texts.filter(({ text }) => text)
}

/** As they are compared, by message: messages are replaced, never edited. */
const searchForms = new WeakMap<ChatMessage, string[]>()

function textsToCompare(message: ChatMessage): string[] {
  let texts = searchForms.get(message)
  if (!texts) {
    texts = searchableMessageTexts(message).map(({ text }) => searchForm(text))
    searchForms.set(message, texts)
  }
  return texts
}

/** Which of a message's searchable texts holds a normalized query; −1 for none. */
export const findSearchableText = (message: ChatMessage, wanted: string): number =>
  textsToCompare(message).findIndex((text) => text.includes(wanted))

/** `query` may be as typed. */
export function messageMatchesQuery(message: ChatMessage, query: string): boolean {
  const wanted = normalizeSearchQuery(query)
  return wanted !== '' && findSearchableText(message, wanted) >= 0
}

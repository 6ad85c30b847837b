import { formatHourMinute } from '@/chat/list/timeLabels'
import { type DeliveryState, deliveryStateTexts } from '@/chat/messages/deliveryState'
import type { RowChat } from '@/chat/messages/rowContract'
import { localPart } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { contentPreview } from '@/core/session/messagePreview'
import { namedAuthor } from '@/core/session/roomAuthor'
import { DELETED } from '@/core/session/withoutQuotes'

/** A longer one is read in its own text. */
const SPOKEN_LETTERS = 1000

function saidIn(message: ChatMessage): string {
  const { retracted, omemoError, mediaKind = 'text', body } = message
  if (retracted) return DELETED
  if (omemoError) return 'Не удалось расшифровать'
  return mediaKind === 'text' ? body.slice(0, SPOKEN_LETTERS) : contentPreview(message)
}

/** What a screen reader says at a message: who said what, when, and how far it got. */
export function spokenRow({ peerName }: RowChat, message: ChatMessage, state: DeliveryState | undefined): string {
  const { mine, mucNick, from, ts } = message
  const author = mine ? 'Вы' : mucNick ? namedAuthor(message) : peerName || localPart(from)
  return [`${author}: ${saidIn(message)}`, formatHourMinute(ts), state && deliveryStateTexts[state]]
    .filter(Boolean)
    .join(', ')
}

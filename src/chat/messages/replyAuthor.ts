import { bareJid, jidResource, sameBareJid } from '@/core/jid'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import type { ChatMessage } from '@/core/session/chatMessage'
import { detectMediaKind } from '@/core/session/mediaKind'
import { contentPreview } from '@/core/session/messagePreview'

interface QuoteContext {
  account: string
  peer: string
  peerName: string
  isRoom: boolean
}

const UNKNOWN = 'сообщение'
const QUOTE_LENGTH = 120

/** Who wrote a quoted message, as its quote says. */
export function replyAuthorLabel(author: string, { account, peer, peerName, isRoom }: QuoteContext): string {
  const address = author.trim()
  if (!address) return UNKNOWN
  const bare = bareJid(address)
  if (sameBareJid(bare, account)) return 'Вы'
  const nick = isRoom && jidResource(address).trim()
  if (nick) return nick
  if (peerName && sameBareJid(bare, peer)) return isRoom ? UNKNOWN : peerName // a room writes nothing itself
  return bare.split('@', 1)[0] || UNKNOWN
}

/**
 * The words of a quote. An answer from the archive brings none, and those of an attachment are its link with the key:
 * there the quoted message speaks for itself.
 */
export function quotedText({ replyToBody, ts }: ChatMessage, quoted: ChatMessage | undefined): string {
  const original = quoted && !isSignalModeMessage(quoted) ? quoted : undefined
  if (original?.mediaKind && original.mediaKind !== 'text') return contentPreview(original)
  // Whoever answers sends the words along: only after an edit they may differ from what stands there.
  const isAsSaid = original && (original.retracted || (!original.edited && !original.omemoError))
  // Without them nobody may seem to have agreed to what he never read.
  const isOther = original?.edited && original.body && (original.editedAt || Infinity) >= ts
  const body = (isAsSaid && original.body) || replyToBody || (isOther ? 'Сообщение изменено' : original?.body) || '…'
  if (body.startsWith('aesgcm:')) return contentPreview({ body, mediaKind: detectMediaKind(body) })
  return body.slice(0, QUOTE_LENGTH)
}

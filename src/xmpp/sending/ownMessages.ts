import { bareJid, conversationKey } from '@/core/jid'
import { inOneChange } from '@/core/observableStore'
import { serverNow } from '@/core/serverTime'
import { contactOf } from '@/core/session/contactOf'
import { detectMediaKind } from '@/core/session/mediaKind'
import type { ChatMessage, Receipt } from '@/core/session/chatMessage'
import { PLACE_STEP, placeOf } from '@/core/session/messageOrder'
import { isAnyOpeningBelow, placeAtEnd } from '@/core/session/messagePlaces'
import { assignedId } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith, timeOfNew } from '@/core/session/storedMessages'
import { isChatOnScreen } from '@/xmpp/notify/chatVisibility'
import type { OutboxItem } from '@/xmpp/outbox/outboxItems'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'
import { isFileLink } from '@/xmpp/receiving/messageMedia'
import { isRoomJid } from '@/xmpp/rooms/roomJid'

/** The own message with that id: in the peer's conversation when one is given, else in any. */
export function findOwnMessage(id: string, peer?: string): ChatMessage | undefined {
  const { jid, messages } = useSession.getState()
  if (!jid) return undefined
  const own = (list: readonly ChatMessage[] | undefined) => list?.find((message) => message.mine && message.id === id)
  const inChat = peer && own(messages[conversationKey(jid, peer)])
  if (inChat) return inChat
  for (const list of Object.values(messages)) {
    const found = own(list)
    if (found) return found
  }
  return undefined
}

/** The bubble of a queued text. */
export function ownMessageRecord(account: string, item: OutboxItem, receipt: Receipt, sendError?: string): ChatMessage {
  const mediaKind = isFileLink(item.body) ? detectMediaKind(item.body) : 'text'
  const room = isRoomJid(item.to) ? contactOf(bareJid(item.to)) : undefined
  return {
    id: item.id,
    from: bareJid(account),
    to: bareJid(item.to),
    body: item.body,
    ts: item.ts,
    mine: true,
    mediaKind,
    ...(mediaKind !== 'text' && { mediaUrl: item.body }),
    encrypted: false,
    receipt,
    ...(sendError && { sendError }),
    ...(item.replyTo && {
      replyToId: item.replyTo.id,
      replyToBody: item.replyTo.body,
      replyToFrom: bareJid(item.replyTo.from),
    }),
    ...(room?.mucNick && { mucNick: room.mucNick }),
  }
}

const isWaiting = ({ mine, receipt }: ChatMessage) => mine && receipt === 'sending'

function moveToEnd(peer: string, texts: readonly ChatMessage[]): void {
  inOneChange(() => {
    for (const { id } of texts)
      useSession.getState().patchOwnMessage(id, { ts: timeOfNew(peer), place: placeAtEnd(peer, messagesWith(peer)) })
  })
}

/**
 * A text that had to wait stands at the end when it leaves, and those that wait behind it follow. Others may have come
 * meanwhile that this device hasn't heard of yet.
 */
export function dateByLeaving(id: string, peer: string): void {
  const list = messagesWith(peer)
  const index = list.findIndex((message) => message.id === id && isWaiting(message))
  const waiting = list.slice(index).filter(isWaiting)
  const thisSecond = Math.floor(serverNow() / 1000) * 1000 * PLACE_STEP
  if (index < 0 || (waiting.length === list.length - index && placeOf(list[index]!) >= thisSecond)) return
  moveToEnd(peer, waiting)
}

/** A room's own copy of a text tells that it is there; a person's server only confirms it. */
const isOnItsWay = (message: ChatMessage) =>
  isRoomJid(message.to)
    ? message.mine && message.receipt !== 'failed' && assignedId(message, bareJid(message.to)) === undefined
    : isWaiting(message)

const hasLeft = (message: ChatMessage) => !message.mine || !(isOnItsWay(message) || message.receipt === 'failed')

/**
 * The server says that it has the text. What it told of before got there first: on a line that stood still, that may be
 * an answer to something else. The text stands below it here too, as for everybody.
 */
export function placeByConfirmation(id: string, peer: string): void {
  const list = messagesWith(peer)
  const index = list.findLastIndex((message) => message.mine && message.id === id)
  const text = list[index]
  if (!text || !isOnItsWay(text)) return
  const later = list.slice(index + 1)
  const isKnownToOthers = later.some(({ replyToId }) => replyToId === id) // it left before, and the confirmation got lost
  const isOvertaken = later.some(hasLeft) || isAnyOpeningBelow(peer, placeOf(text))
  if (isOvertaken && !isKnownToOthers) moveToEnd(peer, [text, ...later.filter(isOnItsWay)])
}

/**
 * What another own device wrote is told before the server's word about texts of this one: it got there first. They
 * stand below it, or whoever reads it would seem to have read them too. One that is to leave once more may have been
 * there before: whoever reads that one hasn't read the other device's.
 */
export function followOtherDevice(peer: string): void {
  const outbox = activeTextOutbox()
  const waiting = messagesWith(peer).filter((message) => isWaiting(message) && !outbox?.leavesAgain(message.id))
  if (waiting.length > 0) moveToEnd(peer, waiting)
}

/** Whoever writes in a chat has read it. */
export function markReadIfOnScreen(peer: string): void {
  const { jid, activeJid, markRead } = useSession.getState()
  if (isChatOnScreen(jid, peer, activeJid)) markRead(peer)
}

/* XEP-0184: Message Delivery Receipts, XEP-0333: Chat Markers */

import type { Element } from '@xmpp/client-core'
import { perAccount } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { elText } from '@/core/elements'
import { makeId } from '@/core/ids'
import { bareJid, jidResource } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { whenAllOpen } from '@/core/places/messagePlaces'
import type { Receipt } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { findStoredMessage, messagesWith } from '@/core/session/storedMessages'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { applyMdsDisplayed, isPastUnread } from '@/xmpp/markers/displayedSync'
import { noteSeenAlone } from '@/xmpp/notify/notificationPolicy'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'
import {
  getDelayStamp,
  isFromAddress,
  isRefusedForNow,
  isReturned,
  originId,
  returnReason,
} from '@/xmpp/receiving/messageElement'
import { isOfFormerOwner } from '@/xmpp/rooms/groupAuthor'
import { isKnownOnceLoaded } from '@/xmpp/roster/knownPeople'

/** The last displayed marker sent, by chat. A dead connection may have lost it, so each new one sends it again. */
const lastDisplayedSent = perAccount(() => new Map<string, { id: string; client: XmppClient }>())

async function send(message: Element, done: string, failed: string): Promise<void> {
  try {
    await getXmpp()?.send(message)
    log.debug('msg', done)
  } catch (error) {
    log.warn('msg', failed, { error })
  }
}

/** Tells the sender that the message arrived. */
export async function sendDeliveryReceipt(jid: string, messageId: string): Promise<void> {
  if (!messageId || !(await isKnownOnceLoaded(jid)) || !getXmpp()) return // a receipt reveals this device
  const received = xml('received', { xmlns: NS.RECEIPTS, id: messageId })
  const message = xml('message', { type: 'chat', to: bareJid(jid), id: makeId('rcpt') }, received)
  await send(message, 'receipt sent', 'receipt send failed')
}

/** Whether a text is closed here that the others would take for read, since they go back to his last own one. */
function hasClosedBefore(room: string): boolean {
  const list = messagesWith(room)
  return list.slice(list.findLastIndex(({ mine }) => mine) + 1).some(({ omemoError }) => omemoError)
}

/** Tells the sender, or the room, that the user saw the message. */
async function sendDisplayedMarker(jid: string, messageId: string, { group = false } = {}): Promise<void> {
  if (!getXmpp() || !messageId) return
  const message = xml(
    'message',
    { type: group ? 'groupchat' : 'chat', to: bareJid(jid), id: makeId('mark') },
    xml('displayed', {
      xmlns: NS.CHAT_MARKERS,
      id: messageId,
      alone: group && hasClosedBefore(jid) ? 'true' : undefined,
      gap: isPastUnread(jid, messageId) ? 'true' : undefined, // for the user's other devices
    }),
    !group && xml('received', { xmlns: NS.RECEIPTS, id: messageId }),
    xml('store', { xmlns: NS.HINTS }),
  )
  await send(message, 'displayed marker sent', 'displayed send failed')
}

/** The user looks at the chat: `ids` are its newest incoming messages, oldest first. */
export async function markChatDisplayed(
  jid: string,
  ids: readonly string[],
  options?: { group?: boolean },
): Promise<void> {
  const chat = bareJid(jid)
  const last = ids.at(-1)
  if (!last || (!options?.group && !(await isKnownOnceLoaded(chat)))) return
  const client = getXmpp()
  const sent = lastDisplayedSent().get(chat)
  if (!client || (sent?.id === last && sent.client === client)) return
  lastDisplayedSent().set(chat, { id: last, client })
  await sendDisplayedMarker(chat, last, options)
}

/** The line about a missed call that the own devices were told of last, by chat. */
const toldCalls = perAccount(() => new Map<string, string>())

/** The user saw the line about a missed call. No archive has it, and its caller needn't know: only the own devices hear it. */
export async function markCallSeen(jid: string, lineId: string): Promise<void> {
  const { jid: own, conn } = useSession.getState()
  const chat = bareJid(jid)
  if (conn !== 'online' || toldCalls().get(chat) === lineId) return
  toldCalls().set(chat, lineId)
  const seen = xml('displayed', { xmlns: NS.CHAT_MARKERS, id: lineId, chat })
  const hint = xml('no-store', { xmlns: NS.HINTS })
  const message = xml('message', { type: 'chat', to: bareJid(own), id: makeId('mark') }, seen, hint)
  await send(message, 'missed call seen', 'missed call marker failed')
}

/**
 * The user read the chat on another device. The marker may have been held up: messages after it can still be unread.
 * One that a room repeats is about a message that is here, or none that matters.
 */
function markReadElsewhere(chat: string, upToId: string, { toldAgain = false, gap = false } = {}): void {
  if (gap) noteSeenAlone(upToId)
  else if (toldAgain) useSession.getState().markReadUpTo(chat, upToId)
  else applyMdsDisplayed(chat, upToId)
  log.debug('msg', 'прочитано на другом устройстве', { chat })
}

function markPeerReadUpTo(peer: string, id: string): void {
  const own = findStoredMessage(peer, id)
  if (own?.mine) useChatPrefs.getState().setReadState(peer, { peerReadUpToTs: own.ts })
}

/** The receipt state of an own archived message, derived from how far the peer has read. */
export const ownMessageReceiptState = (mine: boolean, ts: number, peerReadUpToTs = 0): Receipt | undefined =>
  mine ? (ts <= peerReadUpToTs ? 'displayed' : 'delivered') : undefined

interface MarkerContext {
  /** A copy of what the user sent from another device. */
  carbonSent: boolean
  meBare: string
  archived?: boolean
}

function onDisplayed(message: Element, id: string, { carbonSent, meBare, archived }: MarkerContext): void {
  const { from = meBare, to, type } = message.attrs
  const sender = bareJid(from)
  const session = useSession.getState()
  const own = carbonSent || sender === meBare
  const { alone, chat, ...marks } = message.getChild('displayed', NS.CHAT_MARKERS)?.attrs ?? {}
  const gap = marks.gap === 'true'
  if (!own) session.updateReceipt(id, 'displayed', sender)
  if (type === 'groupchat') {
    const nick = jidResource(from)
    whenAllOpen(sender, () => session.addMessageReader(sender, id, nick, alone === 'true'))
    log.debug('msg', 'muc read marker', { room: sender })
    const room = session.contacts.find((contact) => contact.jid === sender)
    const toldAgain = archived || getDelayStamp(message, sender) !== undefined
    const isOurs = nick !== '' && nick === room?.mucNick && !isOfFormerOwner(message)
    if (isOurs) markReadElsewhere(sender, id, { toldAgain, gap })
  } else if (!own) {
    markPeerReadUpTo(sender, id)
  } else if (to && bareJid(to) !== meBare) {
    markReadElsewhere(bareJid(to), id, { gap })
  } else if (chat) {
    session.markReadUpTo(chat, id) // a missed call
  }
  log.debug('msg', 'marker displayed')
}

/** Marks a message as failed that a server or the room returned: it would stay "sent" otherwise. */
function onReturned(message: Element): void {
  const id = message.attrs.id ?? originId(message)
  const { from } = message.attrs
  if (id && isFromAddress(from, bareJid(from))) activeTextOutbox()?.noteReturned(id)
  const own = id && isFromAddress(from, bareJid(from)) ? findStoredMessage(bareJid(from), id) : undefined
  if (!own?.mine || own.receipt === 'delivered' || own.receipt === 'displayed' || !isReturned(message)) return
  if (isRefusedForNow(message) && activeTextOutbox()?.has(own.id)) return // it is sent again automatically
  const fields = { receipt: 'failed', sendError: returnReason(message), returned: true } as const
  useSession.getState().patchOwnMessage(own.id, fields)
}

/** Handles receipts, read markers and returned messages. True when the message was one of these. */
export function handleReceiptOrMarker(message: Element, context: MarkerContext): boolean {
  if (message.attrs.type === 'error') {
    onReturned(message)
    return true
  }
  const hasBody = elText(message.getChild('body')) !== ''
  const displayed = message.getChild('displayed', NS.CHAT_MARKERS)?.attrs.id
  if (displayed) {
    onDisplayed(message, displayed, context)
    if (!hasBody) return true
  }
  const received = (message.getChild('received', NS.RECEIPTS) ?? message.getChild('received', NS.CHAT_MARKERS))?.attrs
    .id
  if (!received || hasBody) return false
  const sender = bareJid(message.attrs.from ?? context.meBare)
  if (!context.carbonSent && sender !== context.meBare) {
    useSession.getState().updateReceipt(received, 'delivered', sender)
    activeTextOutbox()?.noteArrived(received, sender)
  }
  log.debug('msg', 'receipt delivered')
  return true
}

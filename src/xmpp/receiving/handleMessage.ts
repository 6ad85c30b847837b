import type { Element } from '@xmpp/client-core'
import { childElements, elText } from '@/core/elements'
import { MAX_SUBJECT_LENGTH, withoutMarkPiles } from '@/core/incomingBounds'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { noteOpening, placedOnce } from '@/core/places/messagePlaces'
import { followOtherDevice } from '@/core/places/ownPlaces'
import { isSignalChatMessage, isSignalModeMessage } from '@/core/protocol/signalIds'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoom } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { messageIds } from '@/core/session/messageIndex'
import { assignedId } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { findStoredMessage, messagesWith, timeOfNew } from '@/core/session/storedMessages'
import { applyAction, applyModeration, moderatedMessageId, parseRetract } from '@/xmpp/actions/applyAction'
import { noteThere, reactionIn, takeReactions } from '@/xmpp/actions/takeReactions'
import { noteMissed } from '@/xmpp/archive/missedTexts'
import { isNewInReplay, noteRoomMessageKept } from '@/xmpp/archive/roomCatchUp'
import { captureSession } from '@/xmpp/client/captureSession'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { applyPendingMdsOf } from '@/xmpp/markers/displayedSync'
import { handleReceiptOrMarker, markChatDisplayed, sendDeliveryReceipt } from '@/xmpp/markers/receiptsAndMarkers'
import { asIncoming, onIncomingMessage, readIfViewed, seesNews } from '@/xmpp/notify/notificationPolicy'
import { recovery } from '@/xmpp/ports'
import { type Arrival, arrivalOf } from '@/xmpp/receiving/arrival'
import { extractChatState } from '@/xmpp/receiving/messageElement'
import type { ParsedMessage } from '@/xmpp/receiving/parsedMessage'
import { parseChatMessageEl } from '@/xmpp/receiving/parseMessage'
import { takeRemovalNews } from '@/xmpp/rooms/bannedPeople'
import { groupAuthorOf } from '@/xmpp/rooms/groupAuthor'
import { isKnownOnceLoaded } from '@/xmpp/roster/knownPeople'
import { ensureContact } from '@/xmpp/roster/roster'
import { hasReactions } from '@/xmpp/sending/reactions'
import { hasCarbon, unwrapCarbon } from '@/xmpp/session/carbons'

/** A room message that is older, or known already, belongs to the history that the room replays after a join. */
const ROOM_HISTORY_MS = 10_000
const COMPOSING_MS = 10_000
const PAUSED_MS = 30_000

const session = () => useSession.getState()

function applyChatState(message: Element, sender: string, me: string): boolean {
  const state = extractChatState(message)
  if (!state || !sender || sender === me) return false
  session().setChatState(sender, state)
  if (state === 'composing') endChatState(sender, state, COMPOSING_MS)
  if (state === 'paused') endChatState(sender, state, PAUSED_MS)
  return true
}

/** Ends a typing state after a while, since not every program does. */
function endChatState(sender: string, state: 'composing' | 'paused', after: number): void {
  setTimeout(() => {
    const contact = contactOf(sender)
    if (contact?.chatState !== state || Date.now() - (contact.chatStateAt ?? 0) < after - 50) return
    session().setChatState(sender, state === 'composing' ? 'paused' : 'active')
    if (state === 'composing') endChatState(sender, 'paused', PAUSED_MS)
  }, after)
}

/** Completes a reply with the message it quotes. */
function withQuote(message: ChatMessage, peer: string): ChatMessage {
  if (!message.replyToId || message.replyToBody) return message
  const quoted = findStoredMessage(peer, message.replyToId)
  if (!quoted || isSignalModeMessage(quoted)) return message
  return {
    ...message,
    replyToBody: quoted.body.slice(0, 200),
    // The sender can claim any author for the quote, and the quoted message may not be loaded later.
    replyToFrom: (quoted.mine && message.replyToFrom) || bareJid(quoted.from),
  }
}

async function answerAndNotify(
  message: ChatMessage,
  parsed: ParsedMessage,
  peer: string,
  inserted: boolean,
): Promise<void> {
  const group = isRoom(contactOf(peer))
  const { mine, omemoError, fromArchive } = message
  if (!mine && parsed.wantsReceipt && parsed.stanzaId && !group)
    void sendDeliveryReceipt(parsed.fullFrom || peer, parsed.stanzaId)
  // A group shows beside each text who has read it; the watch over the open chat tells of the newest alone.
  const named = group && !mine && !omemoError && !fromArchive && (assignedId(message, peer) ?? parsed.stanzaId)
  if (named && findStoredMessage(peer, message.id) && (await seesNews(peer)))
    void markChatDisplayed(peer, [named], { group })
  void onIncomingMessage({ ...asIncoming(peer, message), inserted })
}

/** Handles what isn't a chat message: subjects, receipts, reactions, errors. True when the stanza is done with. */
function handleOtherTraffic(message: Element, me: string, carbonSent: boolean, signal: boolean): boolean {
  const { type = 'normal', from } = message.attrs
  const sender = bareJid(from)
  if (!['chat', 'normal', 'groupchat', 'error'].includes(type)) return true
  // A person who posed as a room could remove our messages, and name anybody as the author of his own.
  if (type === 'groupchat' && !isRoom(contactOf(sender))) {
    log.warn('msg', 'group message from no room rejected', { from: sender })
    return true
  }
  const subject = message.getChild('subject')
  if (!signal && type === 'groupchat' && subject && !message.getChild('body')) {
    session().setRoomSubject(sender, withoutMarkPiles(elText(subject).slice(0, MAX_SUBJECT_LENGTH)))
    return true
  }
  if (takeRemovalNews(message)) return true
  if (handleReceiptOrMarker(message, { carbonSent, meBare: me })) {
    if (type === 'groupchat') groupAuthorOf(message) // whoever reads there belongs to the group, also once he is away
    return true
  }
  const moderated = moderatedMessageId(message)
  if (moderated) {
    applyModeration(sender, moderated)
    return true
  }
  if (!signal && parseRetract(message)) {
    log.warn('msg', 'unauthenticated retraction rejected', { from: sender })
    return true
  }
  if (!hasReactions(message)) return false
  const reaction = reactionIn(message, me)
  if (reaction) takeReactions([reaction])
  return true
}

/** Shows a text in its chat, and tells the user and its sender. */
async function takeText(stanza: Element, parsed: ParsedMessage, peer: string, arrival: Arrival): Promise<void> {
  const { kind, at, place } = arrival
  const group = stanza.attrs.type === 'groupchat'
  const isRepeated = kind === 'repeated'
  const isHistory = isRepeated && (serverNow() - at > ROOM_HISTORY_MS || !isNewInReplay(peer, parsed.msg))
  const ts = !isRepeated && parsed.msg.ts === at ? timeOfNew(peer, at) : parsed.msg.ts
  const dated = { ...parsed.msg, ts, ...(isHistory && { fromArchive: true as const }) }
  const placed = placedOnce(dated, place, messagesWith(peer))
  // In a group, what doesn't come live is decrypted in any order: a stranger's message with the same id may come before
  // the quoted one.
  const msg = !group || kind === 'live' ? withQuote(placed, peer) : placed
  log.info('msg', 'recv', {
    mine: msg.mine,
    from: msg.from,
    to: msg.to,
    kind: msg.mediaKind,
    length: msg.body.length,
    id: msg.id,
    encrypted: msg.encrypted,
    omemoError: msg.omemoError,
    group,
  })
  if (!msg.mine) readIfViewed(peer)
  const inserted = session().addMessage(msg)
  if (inserted) noteThere(peer, messageIds(msg))
  if (inserted && isHistory) noteMissed(peer, [msg])
  if (group) noteRoomMessageKept(stanza, place)
  ensureContact(peer)
  await answerAndNotify(msg, parsed, peer, inserted)
  applyPendingMdsOf(peer) // another device may have read the message before it arrived here
}

/**
 * Handles every live message that no feature took. `deferredSince`: when a message arrived that had to wait for the
 * keys.
 */
export async function handleChatMessage(stanza: Element, deferredSince?: number): Promise<void> {
  const { sameAccount } = captureSession()
  const localJid = getLocalJid()
  const me = bareJid(localJid ?? session().jid)
  const signal = isSignalChatMessage(stanza)
  const isCarbon = !signal && hasCarbon(stanza)
  const carbon = isCarbon ? unwrapCarbon(stanza, localJid ?? me) : null
  if (isCarbon && !carbon) return
  const message = carbon?.message ?? stanza
  const carbonSent = carbon?.direction === 'sent'
  if (!signal && message.getChild('transfer', NS.HISTORY_TRANSFER)) return
  if (handleOtherTraffic(message, me, carbonSent, signal)) return

  const sender = bareJid(message.attrs.from)
  const hadChatState = !signal && applyChatState(message, sender, me)
  if (!localJid || !session().jid) {
    log.warn('msg', 'drop message - no local jid yet')
    return
  }
  const group = message.attrs.type === 'groupchat'
  const arrival = arrivalOf(message, carbonSent, deferredSince)
  const isRepeated = arrival.kind === 'repeated'
  if (carbonSent) followOtherDevice(arrival.chat)
  const noteOpened = arrival.isEcho ? undefined : noteOpening(arrival.chat, arrival.place)
  const parsed = await parseChatMessageEl(message, {
    meBare: me,
    forceMine: carbonSent || undefined,
    mucNick: group ? contactOf(sender)?.mucNick : undefined,
    occasion: isRepeated ? 'missed' : 'live',
    at: arrival.at,
  })
  noteOpened?.()
  if (!sameAccount() || (group && !contactOf(sender))) {
    log.info('msg', 'receive cancelled after account change, or in a group that was left')
    return
  }
  if (parsed.kind !== 'text' && parsed.kind !== 'action') {
    const children = childElements(message).map(({ name }) => name)
    if (!hadChatState)
      log.debug('msg', `nothing to show: ${parsed.kind}`, { from: sender, id: message.attrs.id, children })
    return
  }
  const { mine, from, to, id, omemoError, omemoTrustHelp } = parsed.msg
  const peer = group ? sender : bareJid(mine ? to : from)
  if (parsed.kind === 'action') return applyAction(peer, parsed, { fromArchive: isRepeated })
  if (omemoError && !mine && !group && !omemoTrustHelp)
    setTimeout(() => void isKnownOnceLoaded(peer).then((known) => known && recovery.request(peer, id)))
  await takeText(message, parsed, peer, arrival)
}

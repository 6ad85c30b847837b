import { childElements, elText } from '@/core/elements'
import { MAX_ID_LENGTH } from '@/core/incomingBounds'
import { bareJid, jidResource, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { isOmemoMessage } from '@/core/protocol/omemoElements'
import { isSignalChatMessage, SIGNAL_LINK_ID_PATTERN, SIGNAL_LINK_NS } from '@/core/protocol/signalIds'
import { useSession } from '@/core/session/sessionStore'
import { collectMamResult } from '@/xmpp/archive/archiveQuery'
import { noteClosedInRoom, noteRoomReplay } from '@/xmpp/archive/roomCatchUp'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { describeStanzaForLog } from '@/xmpp/client/stanzaSummary'
import { callIqTakers, control, eventTakers, isPlainRoomInvite, link, messageTakers, notePushAck } from '@/xmpp/ports'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { isReaction } from '@/xmpp/receiving/messageElement'
import { groupAuthorOf } from '@/xmpp/rooms/groupAuthor'
import { handleMucPresence } from '@/xmpp/rooms/roomPresence'
import { handleSubscriptionPresence } from '@/xmpp/roster/subscriptions'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'
import { hasReactions } from '@/xmpp/sending/reactions'
import { arrivedAt, noteArrival } from '@/xmpp/session/arrivalTimes'
import { inCallOrder } from '@/xmpp/session/callControls'
import { hasCarbon, unwrapCarbon } from '@/xmpp/session/carbons'
import { isCurrentSession, isStaleEvent, type LiveSession } from '@/xmpp/session/liveSession'
import { takenBy } from '@/xmpp/session/takenBy'

/** How many Link messages may wait for the roster and this device's Link id at once. */
const LINK_FRAME_LIMIT = 24
let linkFramesInFlight = 0

const SUBSCRIPTION_TYPES = ['subscribe', 'subscribed', 'unsubscribed']

/**
 * Offers every incoming stanza to the features, in an order that matters: the first that takes it is the only one. An
 * exception that left this function would stop the library's parser for good.
 */
export function routeStanza(session: LiveSession, stanza: Element): void {
  if (isStaleEvent(session, 'stanza')) return
  try {
    if (stanza.name === 'message') routeMessage(session, stanza)
    else {
      logStanza(stanza)
      if (stanza.name === 'presence') routePresence(stanza)
      else if (stanza.name === 'iq') routeIq(stanza)
    }
  } catch (error) {
    log.error('xmpp', 'stanza routing failed', error)
  }
}

function logStanza(stanza: Element): void {
  if (log.getMinLevel() === 'trace') log.trace('xmpp', '← stanza', describeStanzaForLog(stanza))
}

/**
 * Removes ids that are too long: stored, a few of them would fill the storage. A message without its own id still
 * shows, under the archive's.
 */
function dropLongIds(stanza: Element): void {
  const waiting = [stanza]
  for (let element = waiting.pop(); element; element = waiting.pop()) {
    if ((element.attrs.id?.length ?? 0) > MAX_ID_LENGTH) delete element.attrs.id
    waiting.push(...childElements(element))
  }
}

/**
 * Whether a message that a feature took has a text too. It must go on to the chats then: otherwise it would only show
 * after the next start, from the archive, and without a notification.
 */
const saysSomething = (message: Element): boolean =>
  !message.getChild('control', CONTROL_NS) &&
  (isOmemoMessage(message) || elText(message.getChild('body')).trim() !== '')

function routeMessage(session: LiveSession, stanza: Element): void {
  dropLongIds(stanza)
  const carbon = hasCarbon(stanza) ? unwrapCarbon(stanza, getLocalJid() ?? useSession.getState().jid) : undefined
  if (carbon === null) return
  const message = carbon?.message ?? stanza
  const sentByUs = carbon?.direction === 'sent'

  if (link.isPairedMessage(message)) {
    if (!sentByUs) void handleLinkFrame(session, message)
    return
  }
  if (isStrayLinkMessage(message)) return
  if (isSignalChatMessage(message)) return void handleChatMessageSafely(stanza)
  if (collectMamResult(stanza)) return // thousands, of which the log could tell nothing
  logStanza(stanza)

  const { from = '', type } = stanza.attrs
  const registered = stanza.getChild('registered', 'urn:tremzor:push:0')
  if (registered) notePushAck(from, registered.text(), registered.attrs.request ?? '', session.client)
  const taken = Boolean(registered) || takenBy(eventTakers, stanza) || takenBy(messageTakers, stanza)
  log.debug('xmpp', 'message routed', { taken, from, type })
  if (taken && !saysSomething(message)) return
  const controlKind = message.getChild('control', CONTROL_NS)?.attrs
  if (controlKind) {
    noteArrival(message)
    const open = () => handleControlMessage(session, message)
    // Copies of control messages from the user's other devices are ignored, except reactions, which all devices show.
    const reactedElsewhere = controlKind.kind === 'reactions' && !sameBareJid(message.attrs.to, getLocalJid())
    if (!sentByUs || reactedElsewhere) void (controlKind.kind === 'call' ? inCallOrder(session, open) : open())
    return
  }
  if (isPlainRoomInvite(stanza)) {
    log.warn('room', 'unencrypted room invitation rejected')
    return
  }
  if (isOmemoMessage(message) && session.startupBuffer.defer(stanza)) return
  void handleChatMessageSafely(stanza)
}

/** Link messages in any other form than that of paired devices. They are dropped. */
const isStrayLinkMessage = (message: Element): boolean =>
  message.getChild('control', CONTROL_NS)?.attrs.kind === 'link' ||
  Boolean(message.getChild('signal-link', SIGNAL_LINK_NS)) ||
  SIGNAL_LINK_ID_PATTERN.test(message.attrs.id ?? '') ||
  Boolean(message.getChild('link', NS.LINK))

async function handleLinkFrame(session: LiveSession, message: Element): Promise<void> {
  const { linkDevice, ensureRoster } = session
  if (!linkDevice || !ensureRoster || linkFramesInFlight >= LINK_FRAME_LIMIT) return
  linkFramesInFlight++
  const stillOurs = () => isCurrentSession(session) && session.linkDevice === linkDevice
  try {
    const [device, rosterLoaded] = await Promise.all([linkDevice, ensureRoster()])
    if (!device || !rosterLoaded || !stillOurs()) return
    const packet = await link.openFrame(message, device.fullJid, device.deviceId)
    if (packet && stillOurs() && getLocalJid() === device.fullJid) link.handlePacket(packet)
  } catch (error) {
    if (isCurrentSession(session)) log.warn('xmpp', 'Link device frame rejected', error)
  } finally {
    linkFramesInFlight--
  }
}

/**
 * A room repeats its last reactions to whoever joins, and the archive has them all: it is read where nobody here knows who
 * wrote one. Answers when a repeated one was said.
 */
function noteRoomReaction(message: Element): number | undefined {
  if (message.attrs.type !== 'groupchat') return undefined
  if (!groupAuthorOf(message)) noteClosedInRoom(bareJid(message.attrs.from))
  return noteRoomReplay(message)
}

/** Decrypts a control message and offers its content to the features. */
async function handleControlMessage(session: LiveSession, message: Element): Promise<void> {
  if (!isCurrentSession(session)) return
  try {
    const opened = await control.open(message, isReaction(message) ? noteRoomReaction(message) : undefined)
    if (opened) noteArrival(opened, arrivedAt(message))
    if (!opened || isStaleEvent(session, 'encrypted-control') || takenBy(messageTakers, opened)) return
    if (hasReactions(opened)) await handleChatMessageSafely(opened)
  } catch (error) {
    if (!isCurrentSession(session)) return
    log.warn('omemo', 'unauthenticated custom control rejected', error)
    control.noteUnopened(message, error)
  }
}

export async function handleChatMessageSafely(message: Element, arrivedAt?: number): Promise<void> {
  try {
    await handleChatMessage(message, arrivedAt)
  } catch (error) {
    log.error('msg', 'handleChatMessage crashed', error)
  }
}

function routePresence(presence: Element): void {
  if (handleMucPresence(presence)) return
  const { from = '', type } = presence.attrs
  if (type && SUBSCRIPTION_TYPES.includes(type)) return handleSubscriptionPresence(type, bareJid(from))
  if (!jidResource(from)) return
  if (!type || type === 'available') {
    useSession.getState().setResourceOnline(from, true)
    activeTextOutbox()?.noteSeen(from)
    log.debug('xmpp', 'presence online', { from })
  } else if (type === 'unavailable' || type === 'error' || type === 'unsubscribe') {
    useSession.getState().setResourceOnline(from, false)
    log.debug('xmpp', 'presence offline', { from, ptype: type })
  }
}

/** Requests are answered by the session's IQ handlers; only error replies still need their feature. */
function routeIq(iq: Element): void {
  const { type, from, id } = iq.attrs
  if (type === 'error' && takenBy(callIqTakers, iq)) return
  log.debug('xmpp', 'iq', { type, from, id, child: childElements(iq)[0]?.name })
}

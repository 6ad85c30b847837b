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
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { describeStanzaForLog } from '@/xmpp/client/stanzaSummary'
import { callIqTakers, control, eventTakers, isPlainRoomInvite, link, messageTakers, notePushAck } from '@/xmpp/ports'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { handleMucPresence } from '@/xmpp/rooms/roomPresence'
import { handleSubscriptionPresence } from '@/xmpp/roster/subscriptions'
import { hasReactions } from '@/xmpp/sending/reactions'
import { arrivedAt, noteArrival } from '@/xmpp/session/arrivalTimes'
import { inCallOrder } from '@/xmpp/session/callControls'
import { hasCarbon, unwrapCarbon } from '@/xmpp/session/carbons'
import { isCurrentSession, isStaleEvent, type LiveSession } from '@/xmpp/session/liveSession'
import { takenBy } from '@/xmpp/session/takenBy'

/** Frames that may wait for the roster and this device's Link number at once. */
const LINK_FRAME_LIMIT = 24
let linkFramesInFlight = 0

const SUBSCRIPTION_TYPES = ['subscribe', 'subscribed', 'unsubscribed']

/**
 * Hands every inbound stanza to the one feature that it is for. The order is the meaning: the first that takes a
 * stanza ends its way. An exception that left here would stop the library's parser for good.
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

/** A text without its id still shows, under that of the archive. Kept, a few long ones would fill the storage. */
function dropLongIds(stanza: Element): void {
  const waiting = [stanza]
  for (let element = waiting.pop(); element; element = waiting.pop()) {
    if ((element.attrs.id?.length ?? 0) > MAX_ID_LENGTH) delete element.attrs.id
    waiting.push(...childElements(element))
  }
}

/** No feature's message holds a text of its own. Beside its element one would show only after the next start, unheard. */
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
  logStanza(stanza)

  if (collectMamResult(stanza)) return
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
    // What another own device sent concerns that one alone, but a reaction shows on all.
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

/** Link packets outside of the paired form, from anyone. */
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

/** Opens a sealed control message and offers what it holds to the features. */
export async function handleControlMessage(session: LiveSession, message: Element): Promise<void> {
  if (!isCurrentSession(session)) return
  try {
    const opened = await control.open(message)
    if (opened) noteArrival(opened, arrivedAt(message))
    if (!opened || isStaleEvent(session, 'encrypted-control') || takenBy(messageTakers, opened)) return
    if (hasReactions(opened)) await handleChatMessageSafely(opened)
  } catch (error) {
    if (!isCurrentSession(session)) return
    log.warn('omemo', 'unauthenticated custom control rejected', error)
    control.noteUnopened(message)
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
    log.debug('xmpp', 'presence online', { from })
  } else if (type === 'unavailable' || type === 'error' || type === 'unsubscribe') {
    useSession.getState().setResourceOnline(from, false)
    log.debug('xmpp', 'presence offline', { from, ptype: type })
  }
}

/** Requests are answered by the session's IQ handlers; only errors still look for the feature that asked. */
function routeIq(iq: Element): void {
  const { type, from, id } = iq.attrs
  if (type === 'error' && takenBy(callIqTakers, iq)) return
  log.debug('xmpp', 'iq', { type, from, id, child: childElements(iq)[0]?.name })
}

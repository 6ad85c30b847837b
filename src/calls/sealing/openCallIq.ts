import { childElements, elText } from '@/core/elements'
import { bareJid, isCabinRoom } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { CallSignalSecurityError, treeToCallElement } from '@/core/protocol/elementTree'
import { fitsBytes } from '@/core/protocol/recoveryPayload'
import {
  CALL_ENCRYPTED_NS,
  CALL_SIGNAL_MAX_BYTES,
  type CallEnvelope,
  isCallToken,
  isEnvelopeFor,
} from '@/calls/sealing/callEnvelope'
import { isAboutNow } from '@/core/serverTime'
import { callSession } from '@/calls/sealing/callMemory'
import { deviceRoute, isCallJid, localRoomRoute, peerIdentity } from '@/calls/sealing/callParties'
import { renewSession } from '@/calls/sealing/renewSession'
import { decryptMessage } from '@/crypto/manager/decryptMessage'
import { refusedAt } from '@/crypto/trust/deviceTrust'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

const MAX_PAYLOAD_LENGTH = 2 * CALL_SIGNAL_MAX_BYTES
const CLOCK_WINDOW_MS = 5 * 60_000
const REPLAY_KEPT_MS = 2 * CLOCK_WINDOW_MS
const REPLAY_CAPACITY = 2048

/** Where a decrypted IQ came from, for checking its answer. */
interface OpenedCall {
  /** Of the envelope. */
  id: string
  /** Our full JID at that time. */
  local: string
  /** The other side's account. */
  peer: string
  from: string
  routeTo: string
  sid: string
  action: string
  type: 'set' | 'result'
}

/** Nothing but `openCallIq` can put an IQ in here. */
const opened = new WeakMap<Element, OpenedCall>()

export const openedCall = (iq: Element): OpenedCall | undefined => opened.get(iq)

/** Whether the IQ was decrypted here. Call handlers ignore every other Jingle. */
export const isAuthenticatedCallIq = (iq: Element): boolean => opened.has(iq)

function demand(holds: unknown, message: string, contextCode?: string): asserts holds {
  if (!holds) throw new CallSignalSecurityError(message, contextCode)
}
const MISMATCH = 'Encrypted call context does not match'

/** The Jingle IQ inside an encrypted one. Rejects with `CallSignalSecurityError` unless everything about it holds. */
export async function openCallIq(iq: Element): Promise<Element> {
  const { local, memory } = callSession()
  const account = bareJid(local)
  const { type, from, id } = iq.attrs
  const call = iq.getChild('call', CALL_ENCRYPTED_NS)
  demand(
    iq.is('iq') &&
      call &&
      childElements(iq).length === 1 &&
      (type === 'set' || type === 'result') &&
      isCallJid(from) &&
      id,
    'Unauthenticated call signal',
  )
  const encrypted = call.getChild('encrypted', NS.OMEMO)
  demand(
    encrypted && childElements(call).length === 1 && elText(encrypted.getChild('payload')).length <= MAX_PAYLOAD_LENGTH,
    'Invalid encrypted call payload',
  )
  const identity = peerIdentity(local, from)
  demand(identity, 'Unknown encrypted call identity')
  const sentBy = deviceRoute(local, from)

  const message = xml('message', { from: identity, to: local, id, type: 'chat' }, encrypted)
  const opening = await decryptMessage(message, { readOnce: true, passing: true })
  if (opening.is === 'closed') void renewSession(identity, opening.why, bareJid(from)) // the next attempt opens
  demand(getLocalJid() === local, 'Account changed during call authentication')
  demand(opening.is === 'text' && fitsBytes(opening.text, CALL_SIGNAL_MAX_BYTES), 'Call authentication failed')
  const deviceId = Number(encrypted.getChild('header')?.attrs.sid)
  demand(refusedAt(identity, deviceId) === undefined, 'Call signal of a refused device')
  const envelope = parseEnvelope(opening.text)
  demand(isEnvelopeFor(envelope, type, identity, account), MISMATCH)
  const device = checkRoute(envelope, call.attrs.id, { local, from, id, sentBy })

  const replayKey = `${bareJid(envelope.sender)}:${envelope.nonce}`
  const { seen, supported } = memory
  demand(!seen.has(replayKey), 'Encrypted call replay rejected')
  const jingle = treeToCallElement(envelope.jingle)
  const { sid, action } = jingle.attrs
  demand(jingle.is('jingle', NS.JINGLE) && sid && action, 'Invalid encrypted Jingle')
  const now = Date.now()
  for (const [key, at] of seen) if (now - at > REPLAY_KEPT_MS) seen.delete(key)
  // Counted for each sender: whoever floods the user ends nobody else's calls.
  const fromSender = Array.from(seen.keys()).filter((key) => key.startsWith(`${bareJid(envelope.sender)}:`))
  demand(fromSender.length < REPLAY_CAPACITY, 'Encrypted call replay buffer is full')
  seen.set(replayKey, now)

  if (device && device === envelope.sender)
    supported.set(device, envelope.cabinKeys === true ? 'cabin-keys' : (supported.get(device) ?? true))
  const inner = xml('iq', { ...iq.attrs }, jingle)
  opened.set(inner, { id: envelope.id, local, peer: identity, from, routeTo: envelope.routeTo, sid, action, type })
  return inner
}

function parseEnvelope(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new CallSignalSecurityError('Invalid encrypted call context')
  }
}

/** The envelope must be of now, and made for the way on which it came. Answers the device that sent it, if known. */
function checkRoute(
  envelope: CallEnvelope,
  callId: string | undefined,
  { local, from, id, sentBy }: { local: string; from: string; id: string; sentBy: string | undefined },
): string | undefined {
  const roomRoute = localRoomRoute(from)
  const expectedId = (roomRoute && callId) ?? id
  demand(
    isCallToken(envelope.id) && envelope.id === expectedId && (roomRoute || callId === undefined || callId === id),
    MISMATCH,
    'SIGNALING_CONTEXT_ID_MISMATCH',
  )
  demand(isAboutNow(envelope.issuedAt, CLOCK_WINDOW_MS), MISMATCH, 'SIGNALING_CONTEXT_CLOCK_OUT_OF_RANGE')
  if (roomRoute)
    demand(envelope.routeTo === roomRoute, 'Encrypted call room does not match', 'SIGNALING_CONTEXT_ROUTE_MISMATCH')
  else
    demand(
      bareJid(envelope.routeTo) === bareJid(local),
      'Encrypted call recipient does not match',
      'SIGNALING_CONTEXT_ROUTE_MISMATCH',
    )
  const device = deviceRoute(local, from) ?? sentBy // whoever says goodbye has often left by now
  if (envelope.cabinKeys === true && roomRoute && isCabinRoom(from))
    demand(device === envelope.sender, 'Call participant changed during authentication')
  return device
}

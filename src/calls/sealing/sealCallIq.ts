import { childElements } from '@/core/elements'
import { isCabinRoom } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { callElementToTree, CallSignalSecurityError } from '@/core/protocol/elementTree'
import { fitsBytes } from '@/core/protocol/recoveryPayload'
import { serverNow } from '@/core/serverTime'
import { cabinDeviceAt } from '@/calls/sealing/cabinKeys'
import { CALL_ENCRYPTED_NS, CALL_SIGNAL_MAX_BYTES, type CallEnvelope, isCallToken } from '@/calls/sealing/callEnvelope'
import { callSession } from '@/calls/sealing/callMemory'
import { deviceRoute, isCallJid, localRoomRoute, peerIdentity } from '@/calls/sealing/callParties'
import { requireSupport } from '@/calls/sealing/callSupport'
import { encryptCabinCall, prepareCabinCall } from '@/crypto/manager/cabinCall'
import { encryptMessage, prepareToSend } from '@/crypto/manager/encryptMessage'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

const refuse = (message: string): never => {
  throw new CallSignalSecurityError(message)
}
const NOT_SEALED = 'Не удалось защитить звонок – открытые данные не отправлены'
/** His device gives its keys only to whom he has allowed. */
const NOT_ALLOWED = 'not-authorized: участник ещё не разрешил связь'

/** An unreachable device isn't a matter of trust: callers try it again. */
const UNREACHABLE = ['recipient-unavailable', 'service-unavailable', 'remote-server-timeout']

function cabinFailure(error: unknown): Error {
  const { name, condition = '' } = error as { name?: string; condition?: string }
  if (name === 'TimeoutError') return Object.assign(new Error('Истекло время ожидания ключа'), { name: 'TimeoutError' })
  if (name === 'StanzaError' && UNREACHABLE.includes(condition))
    return Object.assign(new Error(condition), { name: 'StanzaError', condition })
  return new CallSignalSecurityError(condition === 'not-authorized' ? NOT_ALLOWED : NOT_SEALED)
}

/**
 * The IQ as it may leave: its Jingle element encrypted for the recipient alone. Rejects with `CallSignalSecurityError`;
 * nothing is ever sent unencrypted instead. `requestId`: of the envelope that a reply answers.
 */
export async function sealCallIq(iq: Element, requestId?: string): Promise<Element> {
  const { local, memory } = callSession()
  const { type, to, id } = iq.attrs
  const jingle = iq.getChild('jingle', NS.JINGLE)
  if (!jingle) {
    const isEmptyResult = iq.is('iq') && type === 'result' && childElements(iq).length === 0
    return isEmptyResult ? xml('iq', { ...iq.attrs }) : refuse('Invalid outgoing call signal')
  }
  if ((type !== 'set' && type !== 'result') || !isCallJid(to) || !isCallToken(id))
    return refuse('Invalid outgoing call address')
  const identity = peerIdentity(local, to) ?? refuse('Не удалось проверить участника каюты – звонок не отправлен')

  const askedDevice = type === 'set' ? await requireSupport(to) : undefined
  const isSamePeer = () => getLocalJid() === local && peerIdentity(local, to) === identity
  if (!isSamePeer()) return refuse('Call participant changed during discovery')

  const roomRoute = localRoomRoute(to)
  const cabinDevice = roomRoute && isCabinRoom(to) ? (askedDevice ?? deviceRoute(local, to)) : undefined
  const withCabinKeys = cabinDevice !== undefined && memory.supported.get(cabinDevice) === 'cabin-keys'
  const envelopeId = requestId ?? id
  if (!isCallToken(envelopeId) || (!roomRoute && envelopeId !== id)) return refuse('Invalid call reply context')

  const envelope: CallEnvelope = {
    v: 1,
    type,
    id: envelopeId,
    sender: local,
    recipient: identity,
    routeTo: to,
    issuedAt: serverNow(),
    nonce: crypto.randomUUID(),
    jingle: callElementToTree(jingle),
    ...(withCabinKeys && { cabinKeys: true }),
  }
  const text = JSON.stringify(envelope)
  if (!fitsBytes(text, CALL_SIGNAL_MAX_BYTES)) return refuse('Call signal is too large')

  let elements: Element[] | null = null
  try {
    if (withCabinKeys) {
      const target = await cabinDeviceAt(roomRoute!, to, cabinDevice)
      elements = target && (await encryptCabinCall(target, text))
    } else {
      // For the device that is in the call.
      const sealed = await encryptMessage(identity, text, { readOnce: true, passing: true, readers: 'all' })
      if (sealed.ok) elements = sealed.elements
    }
  } catch (error) {
    throw withCabinKeys ? cabinFailure(error) : new CallSignalSecurityError(NOT_SEALED)
  }
  if (getLocalJid() !== local) return refuse('Account changed during call encryption')
  const device = cabinDevice ?? askedDevice
  if (!isSamePeer() || (device && deviceRoute(local, to) !== device))
    return refuse('Call participant changed during encryption')

  const encrypted = (elements ?? []).filter((element) => element.is('encrypted', NS.OMEMO))
  if (encrypted.length !== 1) return refuse(NOT_SEALED)
  // A room gives an IQ another id on its way.
  const call = xml('call', { xmlns: CALL_ENCRYPTED_NS, ...(roomRoute && { id: envelopeId }) }, encrypted[0])
  return xml('iq', { ...iq.attrs }, call)
}

/**
 * Gets ahead what the next signal to this address would wait for: whether its device understands us, its keys, and our
 * own next one. Never rejects: the signal itself will say what is wrong.
 */
export async function prepareToSeal(to: string): Promise<void> {
  try {
    const { local, memory } = callSession()
    const device = await requireSupport(to)
    const ownPlace = localRoomRoute(to)
    const identity = peerIdentity(local, to)
    if (ownPlace && isCabinRoom(to) && memory.supported.get(device) === 'cabin-keys') {
      const target = await cabinDeviceAt(ownPlace, to, device)
      if (target) await prepareCabinCall(target)
    } else if (identity) prepareToSend([identity])
  } catch {
    // Nothing was sent yet.
  }
}

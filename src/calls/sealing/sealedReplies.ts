/*
 * Sends call signals encrypted and matches what comes back to what was asked. `sendSealedCallIq`
 * seals a Jingle IQ, waits for the result, opens it and compares it with the request. For the
 * opposite direction, a receiver may park a promised answer with `deferCallReply`, `callReplyFor`
 * looks it up, and `sealCallReply` encrypts it under the envelope id of the request. Both
 * directions rely on the context that `openedCall` gives for a decrypted IQ, and without one they
 * refuse.
 */
import { childElements } from '@/core/elements'
import { bareJid, jidResource } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { CallSignalSecurityError } from '@/core/protocol/elementTree'
import { CALL_ENCRYPTED_NS } from '@/calls/sealing/callEnvelope'
import { callSession } from '@/calls/sealing/callMemory'
import { localRoomRoute, peerIdentity } from '@/calls/sealing/callParties'
import { isAuthenticatedCallIq, openCallIq, openedCall } from '@/calls/sealing/openCallIq'
import { sealCallIq } from '@/calls/sealing/sealCallIq'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/**
 * Keyed by the element object itself, so a copy of the request finds no reply and counts as
 * answered with an empty result. An entry doesn't keep its request in memory.
 */
const replies = new WeakMap<Element, Promise<Element | true>>()

function demand(holds: unknown, message: string): asserts holds {
  if (!holds) throw new CallSignalSecurityError(message)
}

/** Whoever takes a decrypted IQ may answer it with content: the child of a reply that `sealCallReply` made. */
export function deferCallReply(iq: Element, reply: Promise<Element | true>): void {
  demand(isAuthenticatedCallIq(iq), 'Unauthenticated call reply')
  replies.set(iq, reply)
}

/** True stands for an empty result. */
export const callReplyFor = (iq: Element): Promise<Element | true> => replies.get(iq) ?? Promise.resolve(true)

/** Encrypts the result that answers a decrypted IQ. */
export async function sealCallReply(request: Element, reply: Element): Promise<Element> {
  const context = openedCall(request)
  const { local } = callSession()
  const jingle = reply.getChild('jingle', NS.JINGLE)
  demand(
    context?.type === 'set' &&
      context.local === local &&
      peerIdentity(local, context.from) === context.peer &&
      reply.attrs.type === 'result' &&
      reply.attrs.id === request.attrs.id &&
      reply.attrs.to === context.from &&
      jingle?.attrs.sid === context.sid &&
      jingle.attrs.action === context.action,
    'Unauthenticated call reply context',
  )
  // In a room we must still have the address that the request was sent to. Outside one only the
  // account is compared, so the device part of `routeTo` may differ.
  const roomRoute = localRoomRoute(context.from)
  const sameWay = roomRoute ? roomRoute === context.routeTo : bareJid(context.routeTo) === bareJid(local)
  demand(sameWay, 'Call reply room changed')
  // The reply carries the id of the outer IQ, which a room may have changed. The asker compares
  // the envelope id with its own, so that one is passed on.
  return sealCallIq(reply, context.id)
}

function demandReplyTo(request: Element, reply: Element): void {
  const context = openedCall(reply)
  const { local } = callSession()
  const { to = '', id } = request.attrs
  const jingle = request.getChild('jingle', NS.JINGLE)
  // A request to a full address takes an answer from exactly that address; one to a bare address
  // takes it from whichever device of the account replied.
  demand(
    context?.type === 'result' &&
      context.local === local &&
      context.id === id &&
      peerIdentity(local, to) === context.peer &&
      jingle?.attrs.sid === context.sid &&
      jingle.attrs.action === context.action &&
      (jidResource(to) ? context.from === to : bareJid(context.from) === bareJid(to)),
    'Encrypted call reply does not match request',
  )
}

/**
 * Sends a Jingle IQ encrypted and answers its reply, decrypted and checked. Rejects with the peer's stanza error, a
 * time-out after 30 s, or a `CallSignalSecurityError`.
 */
export async function sendSealedCallIq(iq: Element, isCurrent: () => boolean = () => true): Promise<Element> {
  const client = getXmpp()
  demand(client, 'Нет связи с сервером')
  const sealed = await sealCallIq(iq)
  // Sealing may wait for keys, and meanwhile the call may end or the client be replaced. Nothing
  // has been sent up to here.
  demand(isCurrent() && getXmpp() === client, 'Сеанс звонка завершён')
  const reply = await client.iqCaller.request(sealed)
  if (reply.getChild('call', CALL_ENCRYPTED_NS)) {
    const inner = await openCallIq(reply)
    demandReplyTo(iq, inner)
    return inner
  }
  // A plain result passes only as a bare acknowledgement: with child elements it would bring
  // content that nobody encrypted.
  demand(childElements(reply).length === 0, 'Unencrypted call reply rejected')
  return reply
}

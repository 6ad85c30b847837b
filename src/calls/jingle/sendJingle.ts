import { log } from '@/core/log/logger'
import { type Call, peerAddress } from '@/calls/lifecycle/call'
import { callReport } from '@/calls/report/callReport'
import { currentCall } from '@/calls/lifecycle/currentCall'
import { jingleIq, sendUnanswered } from '@/calls/jingle/jingleIq'
import { sendSealedCallIq } from '@/calls/sealing/sealedReplies'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'

/** A signal of the call, which knows it again when it is refused. */
const signal: typeof jingleIq = (to, attributes, children) => {
  const iq = jingleIq(to, attributes, children)
  const call = currentCall()
  if (call?.session.id === attributes.sid) call.negotiation.sentIqIds.add(iq.attrs.id!)
  return iq
}

/** Sends without waiting for an answer. Never rejects. */
export async function notifyJingle(to: string, sid: string, action: string, children: Element[]): Promise<void> {
  if (!getXmpp()) return
  if (action !== 'transport-info') callReport('info', `→ ${action}`, { sid, to })
  await sendUnanswered(signal(to, { action, sid }, children), (error) => log.warn('jingle', 'send', error))
}

export type TerminateReason = 'success' | 'busy' | 'connectivity-error'

export const terminateSession = (call: Call, reason: TerminateReason): Promise<void> =>
  notifyJingle(peerAddress(call), call.session.id, 'session-terminate', [xml('reason', {}, xml(reason))])

/** Sends the offer or the answer; rejects with whatever the peer or encryption has against it. */
export async function sendDescription(
  call: Call,
  to: string,
  action: 'session-initiate' | 'session-accept',
  children: Element[],
): Promise<void> {
  const local = getLocalJid() ?? ''
  const sid = call.session.id
  if (call.role === 'initiator' && local) call.initiatorJid = local
  const initiator = call.initiatorJid || local
  const responder = action === 'session-accept' && { responder: local }
  const iq = signal(to, { action, sid, initiator, ...responder }, children)
  call.negotiation.criticalIqIds.add(iq.attrs.id!)
  callReport('info', `→ ${action}`, { sid, to })
  await sendSealedCallIq(iq)
  log.info('jingle', 'iq ok', { action })
}

export type JingleAnswer = { ok: true } | { ok: false; cond: string; app: string; tieBreak: boolean }

/**
 * Asks the peer for a change of the session. Its answer says only that it heard; its decision comes as an action of its
 * own. `onAcked` runs at the first answer, before it is opened. Never rejects.
 */
export async function requestJingle(
  to: string,
  sid: string,
  action: string,
  children: Element[],
  onAcked?: () => void,
): Promise<JingleAnswer> {
  const client = getXmpp()
  if (!client) return { ok: false, cond: 'нет связи с сервером', app: '', tieBreak: false }
  const iq = signal(to, { action, sid }, children)
  const { id } = iq.attrs
  let told = false
  const tell = () => {
    if (!told) onAcked?.()
    told = true
  }
  const notice = (stanza: Element) => {
    if (stanza.is('iq') && stanza.attrs.id === id && /^(result|error)$/.test(stanza.attrs.type ?? '')) tell()
  }
  callReport('info', `→ ${action}`, { sid, to })
  client.on('stanza', notice)
  try {
    await sendSealedCallIq(iq)
    return { ok: true }
  } catch (error) {
    log.warn('jingle', 'iq result error', error)
    const { condition, message, application } = error as Error & { condition?: string; application?: Element }
    const app = application?.name ?? ''
    return { ok: false, cond: condition ?? message, app, tieBreak: app === 'tie-break' || condition === 'conflict' }
  } finally {
    client.removeListener('stanza', notice)
    tell()
  }
}

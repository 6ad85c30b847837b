import { childElements, elText } from '@/core/elements'
import { errorText, userErrorText } from '@/core/errorText'
import { bareJid, jidResource } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { answerOffer, takeAnswer } from '@/calls/jingle/offerAndAnswer'
import { notifyJingle } from '@/calls/jingle/sendJingle'
import type { Call } from '@/calls/lifecycle/call'
import { continuesElsewhere, hasVoice } from '@/calls/lifecycle/callVoice'
import { currentCall, endLocally, isGoing, liveCall, mayHoldOn, setState } from '@/calls/lifecycle/currentCall'
import { failCall } from '@/calls/lifecycle/endCall'
import { mayCall, onProposal } from '@/calls/lifecycle/incomingProposal'
import { sayAgain } from '@/calls/lifecycle/lastWord'
import { turnAway } from '@/calls/lifecycle/startCall'
import { isOtherDevice } from '@/calls/lifecycle/takeCallMessage'
import { NO_WAY } from '@/calls/recovery/callRecovery'
import { resendRestartAsInfo } from '@/calls/recovery/ownRestart'
import { adoptPeerDialect } from '@/calls/recovery/peerAddress'
import { takeTransportAction } from '@/calls/recovery/peerRestart'
import { callReport } from '@/calls/report/callReport'
import { contentDescription } from '@/calls/sdp/jingleToSdp'
import { isAuthenticatedCallIq } from '@/calls/sealing/openCallIq'
import { takeContentAccept, takeContentReject } from '@/calls/video/addVideoContent'
import { takeContentAdd, takeContentModify, takeContentRemove } from '@/calls/video/peerVideoContent'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

/** Whether the IQ is for a one-to-one call. The router answers it; the work goes on by itself. */
export function takeCallIq(iq: Element): boolean {
  const jingle = iq.getChild('jingle', NS.JINGLE)
  if (jingle && !isAuthenticatedCallIq(iq)) return false
  const call = currentCall()
  if (iq.attrs.type === 'error') {
    const isOurs = call?.negotiation.sentIqIds.has(iq.attrs.id ?? '') === true
    if (isOurs) noteRefusal(call, iq)
    return isOurs
  }
  if (!jingle) return false

  const { from = '' } = iq.attrs
  const { sid = '', action = '' } = jingle.attrs
  const live = liveCall()
  callReport('info', `← ${action}`, { sid: sid === live?.session.id ? 'наш' : sid, from })
  // An offer without an invitation rings too, so it takes the same right. Others don't even hear that we are talking.
  if (action === 'session-initiate' && live?.session.id !== sid && !mayCall(from)) return false
  if (action !== 'session-initiate' && action !== 'session-terminate' && mayHoldOn(sid, from)) {
    void turnAway(from, sid, 'success')
    return true
  }
  if (live && live.session.id !== sid) {
    if (action !== 'session-initiate') callReport('warn', 'запрос по чужому номеру сессии – пропущен', sid)
    else void notifyJingle(from, sid, 'session-terminate', [xml('reason', {}, xml('busy'))])
    return true
  }
  if (live && live.session.peerJid !== bareJid(from)) {
    callReport('warn', 'запрос по нашему номеру сессии с чужого адреса – пропущен', from)
    return true
  }
  if (action === 'session-initiate') return takeInitiate(live, from, jingle)
  if (!live) return true
  if (live.turnedAway.has(from) || (action === 'session-terminate' && isOtherDevice(live, from))) return true
  followPeer(live, from)
  void handle(live, action, jingle)
  return true
}

function noteRefusal(call: Call, iq: Element): void {
  const reasons = childElements(iq.getChild('error'))
  const condition = (reasons.find(({ name }) => name !== 'text') ?? reasons[0])?.name ?? 'неизвестно'
  const { from, id = '' } = iq.attrs
  callReport('error', `отказ на наш запрос: ${condition}`, { from, id, xml: iq.toString().slice(0, 400) })
  log.error('call', 'IQ error during call', { condition, xml: iq.toString() })
  // Once the call has stood, its offer had arrived: a server that restarts only loses the answer.
  if (call.negotiation.criticalIqIds.delete(id) && !call.everConnected) {
    callReport('warn', `отказ на ${condition} по ключевому запросу – ждём медиа, звонок не гасим`)
    setState(call, { error: 'Собеседник ответил отказом на запрос – ждём соединение…' })
  } else callReport('warn', 'отказ не по ключевому запросу – звонок продолжаем', condition)
}

/** The peer may have come back under another address. */
function followPeer(call: Call, from: string): void {
  if (!jidResource(from)) return
  const { restart, peerFullJid } = call
  restart.peerGuessed = false
  restart.deadResources.delete(from)
  if (from === peerFullJid) return
  callReport('info', `собеседник пишет с нового адреса: ${from}`)
  log.info('call', '[call] peer full JID changed', from)
  adoptPeerDialect(call, peerFullJid, from)
  call.peerFullJid = from
}

function takeInitiate(call: Call | null, from: string, jingle: Element): boolean {
  if (!call) {
    const media = jingle.getChildren('content').map((content) => contentDescription(content)?.attrs.media)
    const warn = (error: unknown) => log.warn('call', 'call offer failed', error)
    onProposal(from, jingle.attrs.sid!, media, jingle).catch(warn)
    return true
  }
  if (call.role === 'initiator') {
    callReport('warn', 'встречное предложение медиа при своём – игнорируем')
    return true
  }
  if (call.negotiation.answering) {
    log.warn('call', 'duplicate session-initiate for same sid')
    sayAgain(call)
    return true
  }
  if (!hasVoice(call)) {
    call.parkedInitiate = { from, jingle } // until the user answers
    return true
  }
  answerOffer(call, from, jingle).catch((error: unknown) => failHandling(call, 'session-initiate', error))
  return true
}

const HANDLERS: Readonly<Record<string, (call: Call, jingle: Element) => unknown>> = {
  'session-accept': takeAnswer,
  'session-terminate': takeTerminate,
  'transport-info': (call, jingle) => takeTransportAction(call, 'transport-info', jingle),
  'transport-replace': (call, jingle) => takeTransportAction(call, 'transport-replace', jingle),
  'transport-accept': (call, jingle) => takeTransportAction(call, 'transport-accept', jingle),
  'transport-reject': resendRestartAsInfo,
  'content-add': takeContentAdd,
  'content-accept': takeContentAccept,
  'content-reject': takeContentReject,
  'content-modify': takeContentModify,
  'content-remove': takeContentRemove,
}

async function handle(call: Call, action: string, jingle: Element): Promise<void> {
  try {
    if (Object.hasOwn(HANDLERS, action)) await HANDLERS[action]!(call, jingle)
    else log.info('call', '[call] jingle action', action)
  } catch (error) {
    failHandling(call, action, error)
  }
}

function failHandling(call: Call, action: string, error: unknown): void {
  log.error('call', '[call] onJingle error', error)
  if (!isGoing(call)) return
  const harmless = action.startsWith('content-') || (action.startsWith('transport-') && call.everConnected)
  callReport(harmless ? 'warn' : 'error', `сбой при обработке ${action}:`, errorText(error))
  if (!harmless) failCall(call, userErrorText(error))
}

/** Why the peer's program ended the call, for the user; the report has its own word for it. */
function whyEnded(reason: string, { everConnected }: Call): string {
  if (reason === 'connectivity-error')
    return everConnected ? 'Связь с собеседником прервалась. Позвоните ещё раз' : NO_WAY
  if (reason === 'busy') return 'Собеседник сейчас в другом звонке'
  if (reason === 'decline') return 'Собеседник отклонил звонок'
  return 'Звонок прервался у собеседника. Позвоните ещё раз'
}

function takeTerminate(call: Call, jingle: Element): void {
  const parts = childElements(jingle.getChild('reason'))
  const reason = (parts.find(({ name }) => name !== 'text' && name !== 'sid') ?? parts[0])?.name ?? 'unknown'
  const text = elText(parts.find(({ name }) => name === 'text'))
  log.info('call', '[call] session-terminate', {
    reason,
    text,
    connected: call.everConnected,
    state: call.session.state,
  })
  callReport(reason === 'success' ? 'info' : 'error', `собеседник завершил сессию: ${reason}${text && ` (${text})`}`)
  if (reason === 'alternative-session') return continuesElsewhere(call)
  const failed = reason === 'connectivity-error' || reason === 'failed-application'
  const quiet = reason === 'success' || reason === 'unknown'
  endLocally(call, failed ? 'failed' : 'ended', quiet ? undefined : whyEnded(reason, call))
}

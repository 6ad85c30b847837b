import { errorText } from '@/core/errorText'
import { useSession } from '@/core/session/sessionStore'
import { midOfContent } from '@/calls/jingle/contentMids'
import { addWaitingIce, contentRefFor, flushLocalIce } from '@/calls/jingle/iceCandidates'
import { addKeys, noteOwnTransport } from '@/calls/jingle/negotiation'
import { type JingleAnswer, requestJingle } from '@/calls/jingle/sendJingle'
import { type Call, callTimer } from '@/calls/lifecycle/call'
import { isGoing } from '@/calls/lifecycle/currentCall'
import { guessAlternatives, markPeerGone } from '@/calls/recovery/peerAddress'
import {
  beginOwnRestart,
  dropRestartOffer,
  endGathering,
  giveUpTurn,
  isRestartBusy,
  isRestartOnItsWay,
  noteRestartAcked,
  noteRestartAnswered,
  noteRestartOffered,
  noteRestartRepeated,
  type RestartState,
} from '@/calls/recovery/restartState'
import { callReport } from '@/calls/report/callReport'
import { jingleCandidateKeys } from '@/calls/sdp/candidates'
import { answerInNumbersOf, applyRestartCredentials } from '@/calls/sdp/editSdp'
import { firstJingleCredentials, jingleTransports } from '@/calls/sdp/jingleToSdp'
import { sdpIceCredentials } from '@/calls/sdp/readSdp'
import { recoveryDelay, actionUnsupported, restartSetup, sdpUfrags, sessionGone } from '@/calls/sdp/restartRules'
import { sdpToTransportContents } from '@/calls/sdp/sdpToJingle'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { cancelContentAdd, endOwnOffer } from '@/calls/video/addVideoContent'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

export const MAX_ICE_RESTARTS = 3
const RETRY_MS = 8000
/** How long an offer may be on its way while the peer restarts too. */
const CROSSING_MS = 2000
export const RESTART_GATHER_MS = 1500

export function iceAlive({ media }: Call): boolean {
  const state = media?.pc.iceConnectionState
  return state === 'connected' || state === 'completed'
}

const xmppOnline = () => getXmpp() !== null && useSession.getState().conn === 'online'

export function stopRestartTimer({ restart }: Call): void {
  restart.stopTimer?.()
  restart.stopTimer = undefined
}

function armRestart(call: Call, ms: number, action: () => void): void {
  stopRestartTimer(call)
  call.restart.stopTimer = callTimer(call, ms, () => {
    call.restart.stopTimer = undefined
    action()
  })
}

/** Our turn to restart comes by role: the caller's first. */
export function scheduleRestart(call: Call, reason: string, state: RTCIceConnectionState): void {
  const delay = recoveryDelay(call.role, state, call.restart.dialect)
  if (call.restart.stopTimer || delay === null) return
  armRestart(call, delay, () => void attemptIceRestart(call, reason))
}

function armRetry(call: Call, reason: string): void {
  const { restart } = call
  armRestart(call, RETRY_MS, () => {
    if (!isGoing(call) || iceAlive(call)) return
    // It would get lost the same way, and only three may leave.
    if (isRestartOnItsWay(restart) && restart.turn === 'ours') return armRetry(call, reason)
    giveUpTurn(restart)
    void attemptIceRestart(call, `${reason}, повтор`)
  })
}

/**
 * The peer restarts too, though ours goes first. If nobody has acknowledged ours by then, it got lost, and a new one
 * leaves.
 */
export function repeatIfLost(call: Call): void {
  const { restart } = call
  const { token } = restart
  callTimer(call, CROSSING_MS, () => {
    if (restart.token !== token || !isRestartOnItsWay(restart)) return
    giveUpTurn(restart)
    void attemptIceRestart(call, 'прошлый не дошёл')
  })
}

/** New addresses may follow the description that they belong to. */
export function releaseLocalIce(call: Call): void {
  call.restart.holdLocalIce = false
  flushLocalIce(call)
}

async function attemptIceRestart(call: Call, reason: string): Promise<void> {
  const { restart, media, video } = call
  if (!isGoing(call) || !media || !call.peerFullJid || !call.everConnected || iceAlive(call)) return
  if (isRestartBusy(restart)) return armRetry(call, reason)
  if (!xmppOnline()) {
    restart.wanted = true
    callReport('info', 'связь с сервером сообщений пропала – перезапуск после переподключения')
    return
  }
  if (restart.ownRestarts >= MAX_ICE_RESTARTS) return
  await cancelContentAdd(call, 'перезапуск ICE')
  if (!isGoing(call) || call.media !== media || iceAlive(call)) return
  if (video.negotiating || isRestartBusy(restart)) return armRetry(call, reason)

  const gathering = beginOwnRestart(restart)
  const action = restart.dialect === 'replace' ? 'transport-replace' : 'transport-info'
  callReport('warn', `перезапуск ICE (${reason}), попытка ${restart.ownRestarts}, ${action}`)
  armRetry(call, reason)
  try {
    await offerNewWay(call, media, gathering)
  } catch (error) {
    callReport('warn', 'перезапуск ICE не вышел', errorText(error))
  } finally {
    endGathering(restart, gathering)
    if (restart.token === gathering.token) restart.holdLocalIce = false
  }
}

/** Looks for new addresses, and sends them unless the old way came back or the peer was faster. */
async function offerNewWay(
  call: Call,
  media: PeerMediaSession,
  gathering: NonNullable<RestartState['gathering']>,
): Promise<void> {
  const { restart } = call
  const { sdp } = await media.restartIceAndOffer(RESTART_GATHER_MS)
  if (!isGoing(call) || call.media !== media) return
  if (restart.token === gathering.token) return sendRestart(call, sdp, gathering.token)

  const isPeersDone = restart.turn !== 'peers' && restart.pendingRemoteUfrag === ''
  const isOurs = sdpUfrags(media.pc.localDescription?.sdp).includes(sdpIceCredentials(sdp).ufrag) // not a camera's
  if (gathering.recovered && isPeersDone && media.pc.signalingState === 'have-local-offer' && isOurs)
    await endOwnOffer(call, media)
}

const refused = (answer: JingleAnswer): answer is Exclude<JingleAnswer, { ok: true }> => !answer.ok && !answer.tieBreak

async function sendRestart(call: Call, sdp: string, token: number): Promise<void> {
  const { restart, negotiation, session } = call
  noteRestartOffered(restart, negotiation.own)
  noteOwnTransport(negotiation, sdp)
  const contents = restartContents(call, sdp)
  const action = restart.dialect === 'replace' ? 'transport-replace' : 'transport-info'
  const peer = call.peerFullJid!
  const asked = requestJingle(peer, session.id, action, contents, () => noteRestartAcked(restart, token))
  if (restart.peerGuessed)
    for (const other of guessAlternatives(call))
      void requestJingle(other, session.id, action, restartContents(call, sdp))
  releaseLocalIce(call)
  const answer = await asked
  if (restart.token !== token || !isGoing(call)) return
  if (answer.ok) return callReport('info', 'новые реквизиты ICE отправлены, ждём ответ')
  if (answer.tieBreak) return callReport('info', 'встречный перезапуск – уступаем инициатору')

  const isOut = call.media?.pc.signalingState === 'have-local-offer'
  if (action === 'transport-replace' && actionUnsupported(answer.cond, answer.app) && isOut) {
    callReport('warn', `transport-replace отклонён (${answer.cond}) – повторяем через transport-info`)
    restart.dialect = 'info'
    await repeatAsInfo(call, sdp)
    return
  }
  if (sessionGone(answer.cond, answer.app) && restart.peerGuessed && markPeerGone(call, peer)) restartAfterMove(call)
  callReport('warn', `собеседник не принял перезапуск ICE (${answer.cond})`)
}

const restartContents = (call: Call, sdp: string): Element[] =>
  sdpToTransportContents(sdp, { setup: 'actpass', contentRef: (mid) => contentRefFor(call, mid) })

async function repeatAsInfo(call: Call, sdp: string): Promise<void> {
  const { restart, session } = call
  const { token } = restart
  noteRestartRepeated(restart)
  const contents = restartContents(call, sdp)
  const onAcked = () => noteRestartAcked(restart, token)
  const answer = await requestJingle(call.peerFullJid!, session.id, 'transport-info', contents, onAcked)
  if (restart.token === token && refused(answer))
    callReport('warn', `собеседник не принял перезапуск ICE (${answer.cond})`)
}

/** After the peer's transport-reject. */
export async function resendRestartAsInfo(call: Call): Promise<void> {
  const { restart, media, video } = call
  callReport('warn', 'transport-replace отклонён – повторяем через transport-info')
  restart.dialect = 'info'
  const sdp = media?.pc.localDescription?.sdp
  const isOut = restart.offer && !video.contentAdd && media?.pc.signalingState === 'have-local-offer'
  if (sdp && call.peerFullJid && isOut) await repeatAsInfo(call, sdp)
  else giveUpTurn(restart)
}

/** The peer is reached under another address now: what was sent to the old one is lost. */
export function restartAfterMove(call: Call): void {
  if (!call.restart.recoveringSince || iceAlive(call)) return
  giveUpTurn(call.restart)
  stopRestartTimer(call)
  scheduleRestart(call, 'собеседник переподключился', 'failed')
}

/** The peer's new credentials, for our offer. */
export async function applyRestartAnswer(call: Call, action: string, jingle: Element): Promise<void> {
  const { restart, media, negotiation } = call
  if (!media?.pc.remoteDescription) return
  const { token } = restart
  const ufrag = firstJingleCredentials(jingle)?.ufrag
  if (!ufrag) {
    callReport('warn', `${action} без реквизитов ICE – собеседник не умеет перезапуск`)
    restart.dialect = 'info'
    return
  }
  restart.pendingRemoteUfrag = ufrag
  const isCurrent = () =>
    isGoing(call) && call.media === media && restart.token === token && restart.pendingRemoteUfrag === ufrag
  try {
    const remote = media.pc.remoteDescription.sdp
    const setup = restartSetup(remote, media.pc.currentLocalDescription?.sdp) ?? 'active'
    const toMid = (name: string) => midOfContent(negotiation.mids, name)
    const answer = applyRestartCredentials(remote, jingleTransports(jingle), setup, toMid)
    const sdp = answerInNumbersOf(media.pc.localDescription?.sdp ?? '', answer)
    await media.setRemoteDescription({ type: 'answer', sdp })
    if (!isCurrent()) return
    noteRestartAnswered(restart)
    negotiation.remoteUfrag = ufrag
    addKeys(negotiation.receivedKeys, jingleCandidateKeys(jingle))
    await addWaitingIce(call)
    callReport('ok', 'собеседник ответил новыми реквизитами ICE – проверяем пути')
  } catch (error) {
    callReport('warn', 'ответ на перезапуск ICE не применился', errorText(error))
  } finally {
    if (restart.pendingRemoteUfrag === ufrag) restart.pendingRemoteUfrag = ''
  }
}

/** The connection came back before anybody answered our offer. */
export async function dropUnansweredRestart(call: Call): Promise<void> {
  const { restart, media, video, negotiation } = call
  if (!media || !restart.offer || video.contentAdd || restart.turn === 'peers' || restart.pendingRemoteUfrag) return
  if (media.pc.signalingState !== 'have-local-offer') return noteRestartAnswered(restart)
  negotiation.own = dropRestartOffer(restart)
  await endOwnOffer(call, media)
  if (isGoing(call) && call.media === media)
    callReport('info', 'связь вернулась сама – неотвеченный перезапуск ICE отменён')
}

import { conditionOf, errorText, userErrorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { CallSignalSecurityError } from '@/core/protocol/elementTree'
import { midOfContent, rebuildMids } from '@/calls/jingle/contentMids'
import { addWaitingIce, flushLocalIce } from '@/calls/jingle/iceCandidates'
import { addKeys, noteOwnTransport } from '@/calls/jingle/negotiation'
import { prepareMedia } from '@/calls/jingle/prepareMedia'
import { sendDescription } from '@/calls/jingle/sendJingle'
import type { Call } from '@/calls/lifecycle/call'
import { callStep, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { isGoing, setState } from '@/calls/lifecycle/currentCall'
import { failCall } from '@/calls/lifecycle/endCall'
import { say } from '@/calls/lifecycle/lastWord'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { callReport } from '@/calls/report/callReport'
import { countJingleCandidates, jingleCandidateKeys } from '@/calls/sdp/candidates'
import { contentDescription, firstJingleCredentials, jingleAnswerToSdp, jingleToSdp } from '@/calls/sdp/jingleToSdp'
import { dialectForJid } from '@/calls/sdp/restartRules'
import { sdpToJingleContents } from '@/calls/sdp/sdpToJingle'
import { noteSessionVideo } from '@/calls/video/peerVideoContent'
import type { Element } from '@/xmpp/client/createXmppClient'

/** A refusal of the address isn't yet the end: the sound may come all the same. */
const HARMLESS = ['service-unavailable', 'recipient-unavailable', 'not-allowed']
const WAITING = 'Собеседник ответил отказом на запрос – ждём соединение…'

async function deliver(
  call: Call,
  to: string,
  action: 'session-initiate' | 'session-accept',
  sdp: string,
): Promise<void> {
  const { contents, group } = sdpToJingleContents(sdp, call.role)
  try {
    await sendDescription(call, to, action, [...(group ? [group] : []), ...contents])
  } catch (error) {
    const message = errorText(error)
    log.warn('jingle', 'iq result error', error)
    callReport('warn', `на ${action} пришёл отказ: ${message}`)
    if (error instanceof CallSignalSecurityError) throw error
    if (call.everConnected) return // it has arrived, and only the reply got lost
    if (HARMLESS.includes(conditionOf(error))) setState(call, { error: WAITING })
    else if (action === 'session-accept') throw error
  }
}

function noteOwnDescription({ negotiation }: Call, sdp: string): void {
  noteOwnTransport(negotiation, sdp)
  rebuildMids(negotiation.mids, sdp)
}

function notePeerDescription({ negotiation, restart }: Call, jingle: Element, from: string | undefined): void {
  negotiation.remoteUfrag = firstJingleCredentials(jingle)?.ufrag ?? ''
  restart.dialect = dialectForJid(from ?? '')
  addKeys(negotiation.receivedKeys, jingleCandidateKeys(jingle))
}

/** The peer's names for its contents lead to the sections of their kind. */
function mapContentNames({ negotiation: { mids } }: Call, jingle: Element): void {
  for (const content of jingle.getChildren('content')) {
    const { name } = content.attrs
    if (!name) continue
    const kind = contentDescription(content)?.attrs.media || 'audio'
    const mid = mids.get(kind) ?? midOfContent(mids, name)
    mids.set(name, mid)
    mids.set(kind, mid)
  }
}

const reportTracks = (label: string, media: PeerMediaSession) => callReport('info', label, media.transceiverSummary())

/** Made while the call still rings: the search for our addresses would keep the peer waiting after the answer. */
export const prepareOffer = (call: Call): Promise<PeerMediaSession> =>
  (call.negotiation.offering ??= prepareMedia(call).then(async (media) => {
    await media.createOffer(call.session.media.includes('video'))
    return media
  }))

/** A device of the peer has answered: it gets our offer. */
export async function sendOffer(call: Call, device: string): Promise<void> {
  const { negotiation } = call
  // Another device may answer meanwhile, which counts from then on.
  const isWanted = () => isGoing(call) && call.peerFullJid === device
  try {
    const media = await prepareOffer(call)
    if (!isWanted()) return
    reportTracks('дорожки в своём предложении', media)
    await say(call, async () => {
      if (!isWanted()) return
      const { sdp } = media.pc.localDescription!
      negotiation.offerSdp = sdp
      noteOwnDescription(call, sdp)
      await deliver(call, device, 'session-initiate', sdp)
    })
    if (!isWanted()) return
    negotiation.localSent = true
    callReport('ok', 'своё предложение медиа отправлено (session-initiate)')
    flushLocalIce(call)
  } catch (error) {
    if (!isGoing(call)) return
    log.error('call', '[call] onProceed failed', error)
    callReport('error', 'не удалось отправить предложение медиа:', errorText(error))
    failCall(call, userErrorText(error))
  }
}

/** Answers the caller's offer, once this device has the voice. Rejects when that fails while the call goes on. */
export const answerOffer = (call: Call, from: string, jingle: Element): Promise<void> =>
  (call.negotiation.answering ??= answer(call, from, jingle))

async function answer(call: Call, from: string, jingle: Element): Promise<void> {
  const { negotiation, session } = call
  call.lastWord = undefined
  call.peerFullJid = from
  call.initiatorJid = jingle.attrs.initiator || from
  setState(call, { state: 'connecting' })
  const media = await prepareMedia(call)
  if (!isGoing(call)) return

  const offer = jingleToSdp(jingle, 'offer', 'initiator')
  log.info('call', 'remote offer', { length: offer.length })
  rebuildMids(negotiation.mids, offer)
  mapContentNames(call, jingle)
  await media.setRemoteDescription({ type: 'offer', sdp: offer })
  if (!isGoing(call)) return
  notePeerDescription(call, jingle, from)
  const count = countJingleCandidates(jingle)
  callReport('ok', `получено предложение медиа от собеседника (адресов внутри: ${count}), отвечаем`)
  negotiation.remoteSet = true
  await addWaitingIce(call)

  const { sdp } = await media.createAnswer()
  if (!isGoing(call)) return
  reportTracks('дорожки в своём ответе', media)
  noteOwnDescription(call, sdp)
  mapContentNames(call, jingle)
  await say(call, () => deliver(call, from, 'session-accept', sdp))
  if (!isGoing(call)) return
  negotiation.localSent = true
  noteSessionVideo(call, jingle)
  flushLocalIce(call)
  void sendCallNotice(from, callStep('accept', session.id))
}

/** Applies the peer's answer to our offer. */
export async function takeAnswer(call: Call, jingle: Element): Promise<void> {
  callReport('ok', 'собеседник прислал ответ медиа (session-accept)')
  const { negotiation, media, peerFullJid } = call
  if (!media) {
    log.warn('call', 'session-accept without webrtc/session')
    callReport('error', 'ответ пришёл, но у нас уже нет сессии – звонок сорван')
    return
  }
  if (media.pc.signalingState !== 'have-local-offer') {
    log.warn('call', 'session-accept ignored', media.pc.signalingState)
    return
  }
  const answer = jingleAnswerToSdp(jingle, negotiation.offerSdp)
  try {
    await media.setRemoteDescription({ type: 'answer', sdp: answer })
  } catch (error) {
    log.error('call', 'SDP answer failed', { sdp: { answer, offer: negotiation.offerSdp }, error })
    failCall(call, 'Ответ собеседника не подошёл. Позвоните ещё раз.')
    return
  }
  if (!isGoing(call)) return
  notePeerDescription(call, jingle, peerFullJid)
  rebuildMids(negotiation.mids, negotiation.offerSdp)
  mapContentNames(call, jingle)
  callReport('info', `в ответе собеседника адресов: ${countJingleCandidates(jingle)}`)
  reportTracks('дорожки после ответа', media)
  call.lastWord = undefined
  negotiation.remoteSet = true
  negotiation.localSent = true
  noteSessionVideo(call, jingle)
  await addWaitingIce(call)
  flushLocalIce(call)
  if (!isGoing(call) || call.everConnected) return
  setState(call, { state: 'connecting', error: undefined })
  log.info('call', 'remote answer applied, waiting ICE', { peer: bareJid(peerFullJid) })
}

import { errorText } from '@/core/errorText'
import { midOfContent } from '@/calls/jingle/contentMids'
import { addWaitingIce, contentRefFor, takeRemoteIce } from '@/calls/jingle/iceCandidates'
import { addKeys, noteOwnTransport } from '@/calls/jingle/negotiation'
import { requestJingle } from '@/calls/jingle/sendJingle'
import type { Call } from '@/calls/lifecycle/call'
import { isGoing } from '@/calls/lifecycle/currentCall'
import { applyRestartAnswer, releaseLocalIce, repeatIfLost, RESTART_GATHER_MS } from '@/calls/recovery/ownRestart'
import { beginPeersRestart, endPeersRestart } from '@/calls/recovery/restartState'
import { callReport } from '@/calls/report/callReport'
import { jingleCandidateKeys } from '@/calls/sdp/candidates'
import { applyRestartCredentials } from '@/calls/sdp/editSdp'
import { firstJingleCredentials, jingleTransports } from '@/calls/sdp/jingleToSdp'
import {
  classifyTransportAction,
  dialectForJid,
  jingleSetup,
  remoteRestartAction,
  restartSetup,
  sdpSetup,
  sdpUfrags,
} from '@/calls/sdp/restartRules'
import { sdpToTransportContents } from '@/calls/sdp/sdpToJingle'
import { cancelContentAdd, endOwnOffer } from '@/calls/video/addVideoContent'
import type { Element } from '@/xmpp/client/createXmppClient'

const MAX_PEER_RESTARTS = 6

/**
 * This program sends addresses after the restart that they belong to, which may have got lost or been taken back. Alone
 * they are no restart: each side would answer the other's with new ones, and the sound break each time.
 */
const isAddressAlone = ({ peerFullJid }: Call, action: string, jingle: Element): boolean =>
  action === 'transport-info' && dialectForJid(peerFullJid ?? '') === 'replace' && jingleSetup(jingle) === undefined

/** New addresses, a restart of the peer's, or the answer to ours: the same actions carry all three. */
export async function takeTransportAction(call: Call, action: string, jingle: Element): Promise<void> {
  const { restart, negotiation, media } = call
  const credentials = firstJingleCredentials(jingle)
  const firstUfrag = jingleTransports(jingle).find(({ ufrag }) => ufrag)?.ufrag ?? ''
  if (restart.ignoredUfrags.has(firstUfrag)) return
  const known = [negotiation.remoteUfrag, restart.pendingRemoteUfrag, ...sdpUfrags(media?.pc.remoteDescription?.sdp)]
  const verdict = classifyTransportAction(action, {
    newUfrag:
      credentials !== null &&
      negotiation.remoteSet &&
      !known.includes(credentials.ufrag) &&
      !isAddressAlone(call, action, jingle),
    offerPending: negotiation.remoteSet && media?.pc.signalingState === 'have-local-offer',
    acknowledged: restart.offer?.delivery === 'acked',
    dialect: restart.offer?.dialect ?? restart.dialect,
    setup: jingleSetup(jingle),
    answerNeedsAck: restart.offer?.replacesUnanswered,
  })
  if (verdict === 'candidates') await takeRemoteIce(call, jingle)
  else if (verdict === 'answer') await applyRestartAnswer(call, action, jingle)
  else if (verdict === 'offer') await answerRestart(call, action, jingle)
  else if (action === 'transport-accept') callReport('info', 'transport-accept вне перезапуска – пропускаем')
}

async function answerRestart(call: Call, action: string, jingle: Element): Promise<void> {
  const { restart, negotiation, media, peerFullJid, session } = call
  if (!media?.pc.remoteDescription || !peerFullJid) return
  if (restart.turn === 'peers') {
    callReport('info', 'повторный перезапуск от собеседника, пока отвечаем на прошлый – пропускаем')
    return
  }
  if (++restart.peerRestarts > MAX_PEER_RESTARTS) {
    callReport('warn', 'слишком много перезапусков от собеседника – пропускаем')
    return
  }
  await cancelContentAdd(call, 'перезапуск ICE от собеседника')
  const ufrag = firstJingleCredentials(jingle)?.ufrag ?? ''
  const verdict = remoteRestartAction(call.role, media.pc.signalingState, restart.turn === 'ours')
  if (verdict === 'ignore') {
    restart.ignoredUfrags.add(ufrag)
    callReport('info', 'встречный перезапуск ICE – мы инициатор, ждём ответ на свой')
    repeatIfLost(call)
    return
  }
  const token = beginPeersRestart(restart, ufrag)
  restart.dialect = action === 'transport-replace' ? 'replace' : 'info'
  callReport(
    'info',
    verdict === 'rollback-apply'
      ? 'встречный перезапуск ICE – уступаем инициатору, отвечаем на его'
      : 'собеседник перезапускает ICE – отвечаем новыми реквизитами',
  )
  const isCurrent = () => isGoing(call) && call.media === media && restart.token === token
  try {
    if (verdict === 'rollback-apply') await endOwnOffer(call, media)
    const { currentRemoteDescription, remoteDescription, localDescription } = media.pc
    const remote = (currentRemoteDescription ?? remoteDescription)!.sdp
    const setup = restartSetup(remote, localDescription?.sdp) ?? 'actpass'
    const toMid = (name: string) => midOfContent(negotiation.mids, name)
    const offer = applyRestartCredentials(remote, jingleTransports(jingle), setup, toMid)
    await media.setRemoteDescription({ type: 'offer', sdp: offer })
    if (!isCurrent()) return
    if (ufrag) negotiation.remoteUfrag = ufrag
    addKeys(negotiation.receivedKeys, jingleCandidateKeys(jingle))
    await addWaitingIce(call)

    const { sdp } = await media.createAnswer(RESTART_GATHER_MS)
    if (!isCurrent()) return
    noteOwnTransport(negotiation, sdp)
    const contents = sdpToTransportContents(sdp, {
      setup: sdpSetup(sdp),
      contentRef: (mid) => contentRefFor(call, mid),
    })
    const reply = action === 'transport-replace' ? 'transport-accept' : 'transport-info'
    const sent = requestJingle(peerFullJid, session.id, reply, contents)
    releaseLocalIce(call)
    endPeersRestart(restart, ufrag)
    const answer = await sent
    if (answer.ok) callReport('info', 'ответ на перезапуск ICE отправлен')
    else callReport('warn', `ответ на перезапуск ICE отклонён (${answer.cond})`)
  } catch (error) {
    callReport('warn', 'не смогли ответить на перезапуск ICE', errorText(error))
  } finally {
    if (restart.token === token) endPeersRestart(restart, ufrag)
  }
}

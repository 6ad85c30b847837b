import { jingleIq } from '@/calls/jingle/jingleIq'
import { addRemoteIce, noteOwnDescription } from '@/cabinmedia/link/candidateQueue'
import { remoteCandidates } from '@/cabinmedia/link/candidates'
import { flushLocalIce, isConnected, isHeld, startPeerTimer, stopPeerTimer } from '@/cabinmedia/voice/peers'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import { restartFailureAction } from '@/cabinmedia/voice/recoveryRules'
import { renegotiatePeer } from '@/cabinmedia/voice/renegotiate'
import { iceRestartCredentials, restartRemoteSdp, restartTransportContents } from '@/cabinmedia/voice/restartSdp'
import { callReport } from '@/calls/report/callReport'
import type { IceCredentials } from '@/calls/sdp/candidates'
import { sdpIceCredentials } from '@/calls/sdp/readSdp'
import { CALL_ENCRYPTED_NS } from '@/calls/sealing/callEnvelope'
import { sealCallReply, sendSealedCallIq } from '@/calls/sealing/sealedReplies'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { TookTooLong, withTimeout } from '@/core/withTimeout'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/** The others talk on meanwhile: better few addresses at once than all of them later. */
const MESH_RESTART_GATHER_MS = 300
const RESTART_IQ_TIMEOUT_MS = 5000
/** As long as whoever waits for a repair. */
const SETTLE_AFTER_ANSWER_MS = 12_000

/** The descriptions in force; none while something else is being agreed on. */
function stableDescriptions({ webrtc: { pc } }: PeerSession): { remote: string; local: string } | null {
  const { currentRemoteDescription: remote, currentLocalDescription: local, signalingState } = pc
  return remote && local && signalingState === 'stable' ? { remote: remote.sdp, local: local.sdp } : null
}

function finishRestart(peer: PeerSession, done: boolean): void {
  peer.restart = null
  if (done) return flushLocalIce(peer)
  peer.pendingLocalIce = []
  peer.toldSdp = ''
}

/**
 * He wasn't silent but slow. If he took the new addresses, we have gone back to the old ones without him: both may look
 * connected then and hear nothing.
 */
function onLateAnswer(peer: PeerSession, reply: Element): void {
  const tookThem = reply.getChild('jingle', NS.JINGLE) !== undefined
  if (isHeld(peer) && (tookThem || !isConnected(peer))) renegotiatePeer(peer)
}

type RestartResult = 'ok' | 'renegotiate' | 'defer' | 'await'

/** Leads a broken session to new addresses. Never rejects. */
export async function tryIceRestart(peer: PeerSession): Promise<RestartResult> {
  const { stay, nick, sid, occupantJid, webrtc } = peer
  const before = getXmpp() && stableDescriptions(peer)
  if (!before) return stay.offline ? 'defer' : 'renegotiate'
  const buffer: Element[] = []
  peer.restart = { lead: true, buffer }
  let offered = false
  let done = false
  let asked: Promise<Element> | undefined
  try {
    const { sdp } = await webrtc.restartIceAndOffer(MESH_RESTART_GATHER_MS)
    offered = true
    if (!isHeld(peer) || !sdpIceCredentials(sdp).ufrag) return 'renegotiate'
    noteOwnDescription(peer, sdp)
    log.info('jingle', '[room] ice restart send', { nick, sid })
    const iq = jingleIq(occupantJid, { action: 'transport-info', sid }, restartTransportContents(sdp))
    asked = sendSealedCallIq(iq, () => isHeld(peer))
    const reply = await withTimeout(asked, RESTART_IQ_TIMEOUT_MS, 'no answer to a restart')
    if (!isHeld(peer)) return 'ok'
    const jingle = reply.getChild('jingle', NS.JINGLE)
    const credentials = jingle && iceRestartCredentials(jingle, peer.remoteUfrags)
    if (!credentials) {
      callReport('warn', `${nick}: перезапуск ICE не поддержан`)
      return 'renegotiate'
    }
    peer.remoteUfrags.push(credentials.ufrag)
    const answer = restartRemoteSdp(before.remote, before.local, credentials, 'answer', sdp)
    await webrtc.setRemoteDescription({ type: 'answer', sdp: answer })
    await addRemoteIce(peer, remoteCandidates(jingle))
    for (const info of buffer)
      try {
        await addRemoteIce(peer, remoteCandidates(info))
      } catch (error) {
        log.warn('call', '[room] buffered transport-info', error)
      }
    callReport('ok', `${nick}: перезапуск ICE согласован`)
    done = true
    return 'ok'
  } catch (error) {
    log.warn('call', '[room] ice restart failed', { nick, error })
    const timedOut = error instanceof TookTooLong
    const presenceFresh = (stay.presenceAt.get(occupantJid) ?? 0) > peer.brokenAt
    const action = restartFailureAction(stay.offline, timedOut, presenceFresh)
    if (action !== 'renegotiate' && offered) {
      await webrtc.rollback().catch((failure: unknown) => log.warn('call', '[room] rollback', failure))
      peer.own = sdpIceCredentials(before.local)
    }
    if (timedOut && action !== 'renegotiate')
      asked?.then(
        (reply) => onLateAnswer(peer, reply),
        () => {}, // he stays silent
      )
    return action
  } finally {
    finishRestart(peer, done)
  }
}

/** Takes a member's new addresses; answers with ours, or with true: an empty result, after which he begins anew. */
export async function onIceRestartOffer(
  peer: PeerSession,
  iq: Element,
  jingle: Element,
  credentials: IceCredentials,
): Promise<Element | true> {
  const { nick, sid, webrtc } = peer
  const before = stableDescriptions(peer)
  if (!getXmpp() || peer.restart || !peer.remoteSet || !before) return true
  peer.restart = { lead: false, buffer: [] }
  let done = false
  try {
    log.info('jingle', '[room] ice restart from peer', { nick, sid })
    peer.remoteUfrags.push(credentials.ufrag)
    const sdp = restartRemoteSdp(before.remote, before.local, credentials, 'offer')
    await webrtc.setRemoteDescription({ type: 'offer', sdp })
    await addRemoteIce(peer, remoteCandidates(jingle))
    const answer = await webrtc.createAnswer(MESH_RESTART_GATHER_MS)
    noteOwnDescription(peer, answer.sdp)
    stopPeerTimer(peer, 'recover')
    peer.awaitingReturn = false
    if (peer.recovering)
      startPeerTimer(peer, 'recover', SETTLE_AFTER_ANSWER_MS, () => {
        if (!isConnected(peer)) renegotiatePeer(peer)
      })
    const { id, from } = iq.attrs
    const result = xml(
      'iq',
      { type: 'result', id: id!, to: from! },
      xml('jingle', { xmlns: NS.JINGLE, action: 'transport-info', sid }, ...restartTransportContents(answer.sdp)),
    )
    const sealed = await sealCallReply(iq, result)
    callReport('ok', `${nick}: перезапуск ICE принят`)
    done = true
    return sealed.getChild('call', CALL_ENCRYPTED_NS) ?? true
  } catch (error) {
    log.warn('call', '[room] ice restart answer failed', { nick, error })
    return true
  } finally {
    finishRestart(peer, done)
  }
}

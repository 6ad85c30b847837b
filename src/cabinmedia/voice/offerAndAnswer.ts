import { bindOfferedVideo } from '@/cabinmedia/camera/outboundVideo'
import { addPeer } from '@/cabinmedia/voice/addPeer'
import { jingleIq } from '@/calls/jingle/jingleIq'
import { endSession } from '@/cabinmedia/link/sendJingle'
import { addRemoteIce, flushRemoteIce, noteOwnDescription } from '@/cabinmedia/link/candidateQueue'
import { remoteCandidates } from '@/cabinmedia/link/candidates'
import { MUJI_NS } from '@/cabinmedia/presence/cabinElement'
import { callInTurn } from '@/cabinmedia/voice/callInTurn'
import { isCurrentStay, occupantJid } from '@/cabinmedia/voice/currentStay'
import { isRetryableError } from '@/cabinmedia/voice/failureCodes'
import { armPeerConnectTimer, failPeer } from '@/cabinmedia/voice/failures'
import { initiateDecision } from '@/cabinmedia/voice/initiateDecision'
import { clearRecoveryTimers, closePeer, flushLocalIce, isCurrentPeer, isHeld } from '@/cabinmedia/voice/peers'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import type { Stay } from '@/cabinmedia/voice/stay'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { mayAddVoicePeer } from '@/cabinmedia/voice/voiceLimit'
import { callReport } from '@/calls/report/callReport'
import { firstJingleCredentials, jingleAnswerToSdp, jingleToSdp } from '@/calls/sdp/jingleToSdp'
import { sdpToJingleContents } from '@/calls/sdp/sdpToJingle'
import { prepareToSeal } from '@/calls/sealing/sealCallIq'
import { sendSealedCallIq } from '@/calls/sealing/sealedReplies'
import { conditionOf, errorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { bareJid, jidResource } from '@/core/jid'
import { log } from '@/core/log/logger'
import { CallSignalSecurityError } from '@/core/protocol/elementTree'
import { setFields } from '@/core/setFields'
import { wait } from '@/core/wait'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

/** Addresses that take longer follow on their own. */
const NEGOTIATION_GATHER_MS = 1500

function noteRemoteUfrag(peer: PeerSession, jingle: Element): void {
  const ufrag = firstJingleCredentials(jingle)?.ufrag
  if (ufrag && !peer.remoteUfrags.includes(ufrag)) peer.remoteUfrags.push(ufrag)
}

/** Sends our offer or answer; true when the member has it. A refusal fails the session. */
async function deliver(
  peer: PeerSession,
  action: 'session-initiate' | 'session-accept',
  sdp: string,
  initiator: string,
): Promise<boolean> {
  const { stay, occupantJid: to, sid, nick } = peer
  const isOffer = action === 'session-initiate'
  const { contents, group } = sdpToJingleContents(sdp, isOffer ? 'initiator' : 'responder')
  const responder = !isOffer && { responder: getLocalJid() ?? '' }
  const iq = jingleIq(to, { action, sid, initiator, ...responder }, [
    ...(isOffer ? [xml('muji', { xmlns: MUJI_NS, room: stay.room })] : []),
    ...(group ? [group] : []),
    ...contents,
  ])
  const id = iq.attrs.id!
  log.info('call', '[room] iq send', { action, to, sid })
  stay.pendingInitialIqIds.add(id)
  try {
    await sendSealedCallIq(iq, () => isCurrentPeer(peer))
    if (!isCurrentPeer(peer)) return false
    peer.localSignalAcknowledged = true
    log.info('call', '[room] iq ok', { action, sid })
    callReport('info', `iq ${action} ок → ${nick}`)
    return true
  } catch (error) {
    if (!isHeld(peer)) return false
    log.warn('call', '[room] iq result error', { action, to, sid, msg: errorText(error) })
    const refused = conditionOf(error) === 'not-authorized'
    const origin = error instanceof CallSignalSecurityError ? 'initial-security' : refused && 'initial-authorization'
    failPeer(peer, errorText(error), { retryable: isRetryableError(error), ...(origin && { origin }) })
    return false
  } finally {
    stay.pendingInitialIqIds.delete(id)
  }
}

/** Calls a member unless there is a session with him already. Never rejects. */
export async function connectPeer(stay: Stay, nick: string): Promise<void> {
  const to = occupantJid(stay, nick)
  if (!isCurrentStay(stay) || !stay.localStream || stay.byOccupant.has(to) || !mayAddVoicePeer(stay.peers.size)) return
  const sid = makeId('rc')
  log.marker('ROOM_CALL_INITIATE', { room: stay.room, nick, sid })
  callReport('info', `→ звоним ${nick}`)
  const peer = addPeer(stay, nick, sid, 'outgoing')
  void prepareToSeal(to) // while the addresses gather
  try {
    const { sdp } = await peer.webrtc.createOffer(false, NEGOTIATION_GATHER_MS)
    if (!isCurrentPeer(peer)) return
    peer.localOfferSdp = sdp
    noteOwnDescription(peer, sdp)
    peer.initiateSentAt = Date.now()
    const sent = await deliver(peer, 'session-initiate', sdp, getLocalJid() ?? '')
    if (!sent) return
    if (peer.state === 'failed') {
      if (!canCompleteInitialNegotiation(peer)) return
      revive(peer) // the member has the offer only now, and answers or is called again
      armPeerConnectTimer(peer)
    }
    peer.jingleReady = true
    flushLocalIce(peer)
    emitVoice()
  } catch (error) {
    if (!isHeld(peer)) return
    log.error('call', '[room] session-initiate failed', error)
    failPeer(peer, errorText(error))
  }
}

/** A signal that was merely slow may still bring a session to life that failed of its deadline. */
function canCompleteInitialNegotiation(peer: PeerSession): boolean {
  const wasLate = peer.failureOrigin === 'initial-deadline' && !peer.mediaConnectStarted && !peer.everConnected
  return isCurrentPeer(peer) && !peer.stay.offline && (peer.state !== 'failed' || wasLate)
}

function revive(peer: PeerSession): void {
  if (peer.state === 'failed') {
    clearRecoveryTimers(peer)
    setFields(peer, { initialRetry: undefined, recovering: false, state: 'connecting', error: undefined })
  }
  peer.failureOrigin = undefined
}

function completeInitialNegotiation(peer: PeerSession): boolean {
  if (!canCompleteInitialNegotiation(peer)) return false
  revive(peer)
  peer.jingleReady = true
  armPeerConnectTimer(peer, true)
  return true
}

/** A member's offer. Whoever isn't in the call himself would only listen, on nobody's list. */
export async function onSessionInitiate(stay: Stay | null, from: string, jingle: Element, room: string): Promise<void> {
  const nick = jidResource(from)
  const sid = jingle.attrs.sid ?? ''
  if (bareJid(from) !== room || !nick) {
    log.warn('call', '[room] initiate not from the room – declined', { from, room })
    return endSession(from, sid, 'decline')
  }
  if (!stay || stay.room !== room || nick === stay.myNick || !stay.localStream) return
  if (!stay.readyNicks.has(nick)) {
    log.warn('call', '[room] initiate from outside the call – declined', { nick })
    return endSession(from, sid, 'decline')
  }
  const theirs = occupantJid(stay, nick)
  const existing = stay.byOccupant.get(theirs)
  if (!existing && !mayAddVoicePeer(stay.peers.size)) return endSession(from, sid, 'busy')
  const enteredAt = stay.enteredAt.get(theirs) ?? 0
  if (initiateDecision(existing, occupantJid(stay, stay.myNick), theirs, enteredAt) === 'decline') {
    log.info('call', '[room] glare: keep our outgoing, decline theirs', { nick })
    return endSession(from, sid, 'busy')
  }
  if (existing) {
    log.info('call', '[room] replace session', { nick, dir: existing.direction })
    closePeer(existing)
  }
  log.marker('ROOM_CALL_INCOMING', { room, nick, sid })
  callReport('info', `← предложение от ${nick}`)
  const peer = addPeer(stay, nick, sid, 'incoming')
  try {
    await answer(peer, jingle)
  } catch (error) {
    log.error('call', '[room] onSessionInitiate failed', error)
    failPeer(peer, errorText(error))
  }
}

async function answer(peer: PeerSession, jingle: Element): Promise<void> {
  const { webrtc } = peer
  void prepareToSeal(peer.occupantJid) // while the addresses gather
  const sdp = jingleToSdp(jingle, 'offer', 'initiator')
  noteRemoteUfrag(peer, jingle)
  await webrtc.setRemoteDescription({ type: 'offer', sdp })
  if (!isCurrentPeer(peer)) return
  peer.remoteSet = true
  await bindOfferedVideo(peer.stay, peer.nick, webrtc)
  await flushRemoteIce(peer)
  if (!isCurrentPeer(peer)) return
  const ours = await webrtc.createAnswer(NEGOTIATION_GATHER_MS)
  if (!isCurrentPeer(peer)) return
  noteOwnDescription(peer, ours.sdp)
  const initiator = jingle.attrs.initiator || peer.occupantJid
  if (!(await deliver(peer, 'session-accept', ours.sdp, initiator)) || !completeInitialNegotiation(peer)) return
  flushLocalIce(peer)
  emitVoice()
}

async function takeAnswer(peer: PeerSession, jingle: Element): Promise<void> {
  if (peer.direction !== 'outgoing' || peer.remoteSet || peer.remoteAnswerApplying) return
  if (!canCompleteInitialNegotiation(peer)) return
  peer.remoteAnswerApplying = true
  try {
    const sdp = jingleAnswerToSdp(jingle, peer.localOfferSdp)
    noteRemoteUfrag(peer, jingle)
    await peer.webrtc.setRemoteDescription({ type: 'answer', sdp })
    if (!canCompleteInitialNegotiation(peer)) return
    peer.remoteSet = true
    if (!completeInitialNegotiation(peer)) return
    await flushRemoteIce(peer)
    flushLocalIce(peer)
    log.info('call', '[room] answer applied', { nick: peer.nick })
    emitVoice()
  } finally {
    peer.remoteAnswerApplying = false
  }
}

/** Until then the room has told that he left, or he has begun anew himself. */
const FAREWELL_MS = 4000

/**
 * A member who has hung up may go on from another device. One that the user hasn't confirmed yet can't reach us: called
 * from here, it stands in the list with what it waits for.
 */
async function callWhoeverStays({ stay, nick }: PeerSession): Promise<void> {
  await wait(FAREWELL_MS)
  await callInTurn(stay, nick)
}

/** What a member sends within his session. Never rejects: damaged signals end that session alone. */
export async function onPeerJingle(peer: PeerSession, jingle: Element): Promise<void> {
  try {
    const { action } = jingle.attrs
    if (action === 'session-accept') await takeAnswer(peer, jingle)
    else if (action === 'transport-info') await addRemoteIce(peer, remoteCandidates(jingle))
    else if (action === 'session-terminate') {
      log.info('call', '[room] peer terminated', { nick: peer.nick })
      closePeer(peer)
      if (peer.everConnected) void callWhoeverStays(peer)
    }
  } catch (error) {
    log.error('call', '[room] onPeerJingle error', error)
    failPeer(peer, errorText(error))
  }
}

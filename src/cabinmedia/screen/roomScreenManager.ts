import { addRemoteIce } from '@/cabinmedia/link/candidateQueue'
import { remoteCandidates } from '@/cabinmedia/link/candidates'
import { openCabin } from '@/cabinmedia/ports'
import { onMujiPresence } from '@/cabinmedia/presence/readRoomVoice'
import { fitQuality, shared } from '@/cabinmedia/screen/fitQuality'
import {
  announceScreen,
  dropLink,
  endLink,
  endLinks,
  isCurrentLink,
  linksOf,
  publishViewers,
  screenPeers,
  tellScreen,
} from '@/cabinmedia/screen/screenPeer'
import { takeLinkEnd } from '@/cabinmedia/screen/openScreenLink'
import { followViewers } from '@/cabinmedia/screen/missingViewers'
import { readScreenRef } from '@/cabinmedia/screen/screenRef'
import {
  acceptWatch,
  forgetViewer,
  isPendingViewer,
  retireCapture,
  startSharing,
  stopSharing,
} from '@/cabinmedia/screen/shareScreen'
import { stopWatching, takeScreenAnswer, watchScreen } from '@/cabinmedia/screen/watchScreen'
import { cabinScreenState, setCabinScreenRoom, setScreenSharing } from '@/cabinmedia/state/cabinMediaState'
import type { CabinPeerSample } from '@/cabinmedia/voice/cabinPeerSample'
import { countTracks, sampleMedia } from '@/cabinmedia/voice/voiceSamples'
import { negotiationSnapshot } from '@/calls/ice/negotiationSnapshot'
import { stopStreamTracks } from '@/calls/capture/captureTracks'
import { isAuthenticatedCallIq } from '@/calls/sealing/openCallIq'
import { childElements } from '@/core/elements'
import { isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import type { Element } from '@/xmpp/client/createXmppClient'

/** Ends what the user shows and what he watches. */
async function stopAll(): Promise<void> {
  retireCapture()
  const { stream } = shared
  const { room, sharing } = cabinScreenState()
  const watched = stopWatching()
  shared.stream = null
  setScreenSharing(false)
  stopStreamTracks(stream)
  const told = endLinks([...screenPeers.values()], 'success')
  publishViewers()
  setCabinScreenRoom(null)
  if (room && sharing) void announceScreen(room) // without voice no goodbye says so
  await Promise.all([watched, told])
}

/** Whether the IQ belongs to a screen. The router answers it; the work goes on by itself. */
function handleIq(iq: Element): boolean {
  const jingle = iq.getChild('jingle', NS.JINGLE)
  if (!jingle || !isAuthenticatedCallIq(iq)) return false
  const { from = '' } = iq.attrs
  const { action, sid = '' } = jingle.attrs
  const asked = action === 'session-initiate' && readScreenRef(jingle) !== null
  const withdrawn = action === 'session-terminate' && isPendingViewer(from, sid)
  if (!screenPeers.has(sid) && !asked && !withdrawn) return false
  void onJingle(from, sid, jingle)
  return true
}

async function onJingle(from: string, sid: string, jingle: Element): Promise<void> {
  const { action } = jingle.attrs
  const wanted = action === 'session-initiate' && readScreenRef(jingle)
  if (wanted) return acceptWatch(from, sid, jingle, wanted)
  const peer = screenPeers.get(sid)
  if (!peer && action === 'session-terminate' && isPendingViewer(from, sid)) return forgetViewer(from)
  if (!peer || !isCurrentLink(peer) || peer.occupantJid !== from) return
  try {
    if (action === 'session-accept') await takeScreenAnswer(peer, jingle)
    else if (action === 'transport-info') await addRemoteIce(peer, remoteCandidates(jingle))
    else if (action === 'session-terminate') takeLinkEnd(peer, childElements(jingle.getChild('reason'))[0]?.name)
  } catch (error) {
    log.warn('call', '[screen] jingle failed', error)
    if (!isCurrentLink(peer)) return
    tellScreen(peer, 'SCREEN_NEGOTIATION_FAILED', true)
    void endLink(peer, 'failed-application')
    if (peer.role === 'recv') showToast('Не удалось согласовать показ экрана')
  }
}

const MOST_SAMPLES = 10

/** All links of screens at this moment, for the cabin's journal. */
async function sampleLinks(): Promise<CabinPeerSample[]> {
  const peers = [...screenPeers.values()].slice(0, MOST_SAMPLES)
  const samples = await Promise.all(
    peers.map(async (peer): Promise<CabinPeerSample | null> => {
      const { nick, sid, role, webrtc, remoteSet, localSignalAcknowledged } = peer
      const media = await sampleMedia(webrtc)
      if (screenPeers.get(sid) !== peer) return null
      return {
        identity: webrtc,
        nick,
        kind: role === 'send' ? 'screen-send' : 'screen-receive',
        state: webrtc.pc.connectionState,
        retryAttempt: 0,
        signaling: remoteSet ? 'authenticated' : 'pending',
        negotiation: negotiationSnapshot(webrtc.pc, role === 'recv' ? 'outgoing' : 'incoming', localSignalAcknowledged),
        media,
        localAudio: countTracks(role === 'send' ? shared.stream : null),
        remoteAudio: countTracks(webrtc.remoteStream),
      }
    }),
  )
  return samples.filter((sample) => sample !== null)
}

/** How the connection does that brings the watched screen. */
async function peekMediaDiagnostics(stream: MediaStream): Promise<CabinPeerSample['media']> {
  const peer = linksOf('recv').find(({ webrtc }) => webrtc.remoteStream === stream)
  return peer ? sampleMedia(peer.webrtc) : null
}

/** Screens that members of the open cabin show each other, also without voice. */
export const roomScreenManager = {
  start: startSharing,
  stopSharing: (): Promise<void> => stopSharing(),
  watch: watchScreen,
  stopWatch: stopWatching,
  stopAll,
  handleIq,
  sampleCabinDiagnostics: sampleLinks,
  peekMediaDiagnostics,
}

export type RoomScreenManager = typeof roomScreenManager

openCabin.onChange(() => {
  const { room } = cabinScreenState()
  if (room && isCabinRoom(room) && room !== openCabin.room()) void stopAll()
})

// Whoever was put out of the room neither watches on nor is watched.
onMujiPresence((room, nick, { thrownOut }) => {
  const ended = thrownOut ? [...screenPeers.values()].filter((peer) => peer.occupantJid === `${room}/${nick}`) : []
  for (const peer of ended) dropLink(peer)
  if (ended.length > 0) void fitQuality()
})
useSession.subscribe(followViewers)

import { fitQuality } from '@/cabinmedia/screen/fitQuality'
import {
  announceScreen,
  dropLink,
  endLink,
  isCurrentLink,
  isLinkConnected,
  newScreenLink,
  publishViewers,
  queueScreenIce,
  type ScreenPeer,
  screenPeers,
  tellScreen,
} from '@/cabinmedia/screen/screenPeer'
import { screenServers } from '@/cabinmedia/screen/screenServers'
import { setConnectingNick, setWatchedScreen, setWatchingScreen } from '@/cabinmedia/state/cabinMediaState'
import { PeerMediaSession } from '@/calls/peer/peerMediaSession'

const SCREEN_NEGOTIATION_TIMEOUT_MS = 40_000
const SCREEN_CONNECT_TIMEOUT_MS = 20_000

export const SCREEN_BROKE = 'Показ экрана прервался'
const SCREEN_FAILED = 'Показ экрана не подключился'
/** What the other side gives as the reason when it would have gone on. */
const FAILURES = ['connectivity-error', 'failed-application']

/** What to do on our side about a link that never came about, or broke. */
function giveUp(peer: ScreenPeer, code: `SCREEN_${string}`, text: string): void {
  tellScreen(peer, code, true)
  void endLink(peer, 'connectivity-error')
  if (peer.role === 'send') void fitQuality()
  else peer.onBroken?.(peer, text)
}

export function armDeadline(peer: ScreenPeer, negotiating: boolean): void {
  clearTimeout(peer.connectTimer)
  if (!isCurrentLink(peer) || isLinkConnected(peer)) return
  const ms = negotiating ? SCREEN_NEGOTIATION_TIMEOUT_MS : SCREEN_CONNECT_TIMEOUT_MS
  peer.connectTimer = setTimeout(() => {
    if (!isCurrentLink(peer)) return dropLink(peer)
    const code = negotiating ? 'SCREEN_NEGOTIATION_TIMEOUT' : 'SCREEN_CONNECT_TIMEOUT'
    if (!isLinkConnected(peer)) giveUp(peer, code, SCREEN_FAILED)
  }, ms)
}

/** The others see that the user watches only while he really sees something. */
function noteWatching(peer: ScreenPeer): void {
  if (!isCurrentLink(peer)) return
  const sees = peer.webrtc.remoteStream.getVideoTracks().some(({ readyState }) => readyState === 'live')
  if (setWatchingScreen(peer.room, sees && isLinkConnected(peer))) void announceScreen(peer.room)
}

function onState(peer: ScreenPeer, state: RTCPeerConnectionState): void {
  if (!isCurrentLink(peer)) return
  if (peer.role === 'recv') noteWatching(peer)
  else publishViewers()
  if (state === 'connected') {
    clearTimeout(peer.connectTimer)
    peer.everConnected = true
    tellScreen(peer, 'SCREEN_CONNECTED')
    if (peer.role === 'recv') setConnectingNick(null)
  } else if (state === 'failed') giveUp(peer, 'SCREEN_CONNECTION_FAILED', SCREEN_BROKE)
}

/** The other side has ended it. */
export function takeLinkEnd(peer: ScreenPeer, reason?: string): void {
  if (!isCurrentLink(peer)) return
  tellScreen(peer, 'SCREEN_REMOTE_ENDED')
  dropLink(peer)
  if (peer.role === 'send') void fitQuality()
  else if (reason && FAILURES.includes(reason)) peer.onBroken?.(peer, SCREEN_FAILED)
}

/** A connection for a screen, still without a description. */
export function openScreenLink(
  nick: string,
  occupantJid: string,
  sid: string,
  role: ScreenPeer['role'],
  onBroken?: ScreenPeer['onBroken'],
): ScreenPeer {
  const webrtc = new PeerMediaSession(screenServers(), {
    tuneSenders: fitQuality,
    onRemoteStream(stream) {
      if (role !== 'recv' || !isCurrentLink(peer)) return
      setWatchedScreen(nick, stream)
      for (const track of stream.getVideoTracks())
        track.addEventListener('ended', () => noteWatching(peer), { once: true })
      noteWatching(peer)
    },
    onIceCandidate: (candidate) => queueScreenIce(peer, candidate),
    onConnectionState: (state) => onState(peer, state),
    onPeerClosed: () => takeLinkEnd(peer), // his goodbye may have met a broken server connection
  })
  const peer = newScreenLink({ nick, occupantJid, sid, role, webrtc, onBroken })
  screenPeers.set(sid, peer)
  armDeadline(peer, true)
  publishViewers()
  return peer
}

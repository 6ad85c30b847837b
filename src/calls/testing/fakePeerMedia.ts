import type { PeerMediaHooks, SdpText } from '@/calls/peer/peerMediaSession'

/** A description of sound alone, by the name of whom it describes. */
export const sdpOf = (ufrag: string) =>
  [
    'v=0',
    'o=- 1 1 IN IP4 0.0.0.0',
    's=-',
    't=0 0',
    'a=group:BUNDLE 0',
    'm=audio 9 UDP/TLS/RTP/SAVPF 111',
    'c=IN IP4 0.0.0.0',
    'a=mid:0',
    `a=ice-ufrag:${ufrag}`,
    'a=ice-pwd:0123456789012345678901',
    'a=fingerprint:sha-256 AA:BB',
    'a=setup:actpass',
    'a=sendrecv',
    'a=rtcp-mux',
    'a=rtpmap:111 opus/48000/2',
    '',
  ].join('\r\n')

let made = 0

/** A connection without a network: it stands as soon as both descriptions are there. */
export class FakePeerMedia {
  readonly pc = { connectionState: 'new', iceConnectionState: 'new', signalingState: 'stable' } as RTCPeerConnection
  readonly localStream = { getTracks: () => [], getVideoTracks: () => [], getAudioTracks: () => [] }
  isClosed = false
  private readonly hooks: PeerMediaHooks
  private readonly ufrag = `u${++made}`

  constructor(_servers: RTCIceServer[], hooks: PeerMediaHooks) {
    this.hooks = hooks
  }

  private set(change: Partial<Record<keyof RTCPeerConnection, unknown>>): void {
    Object.assign(this.pc, change)
  }
  private connect(): void {
    this.set({ signalingState: 'stable', connectionState: 'connected', iceConnectionState: 'connected' })
    this.hooks.onConnectionState?.('connected')
  }

  getLocalMedia(): Promise<object> {
    return Promise.resolve(this.localStream)
  }
  transceiverSummary = () => []
  sampleStats = () => Promise.resolve(null)
  addIceCandidate = () => Promise.resolve()
  createOffer(): Promise<SdpText> {
    const offer: SdpText = { type: 'offer', sdp: sdpOf(this.ufrag) }
    this.set({ signalingState: 'have-local-offer', localDescription: offer })
    return Promise.resolve(offer)
  }
  createAnswer(): Promise<SdpText> {
    queueMicrotask(() => this.connect())
    return Promise.resolve({ type: 'answer', sdp: sdpOf(this.ufrag) })
  }
  setRemoteDescription(description: SdpText): Promise<void> {
    if (description.type === 'answer') this.connect()
    return Promise.resolve()
  }
  close(): void {
    this.isClosed = true
  }
}

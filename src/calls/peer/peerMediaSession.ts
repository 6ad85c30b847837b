import type { MediaDiagnosticsSample } from '@/calls/stats/mediaSample'
import type { RtcStatsSummary } from '@/calls/stats/statsSummary'
import type { DisplayCaptureOptions } from '@/core/ports'

/** What the connection tells its owner, but nothing any more once it is closed. */
export interface PeerMediaHooks {
  /** Each own address; the end of the search isn't told. */
  onIceCandidate?(candidate: RTCIceCandidate): void
  onConnectionState?(state: RTCPeerConnectionState): void
  onIceConnectionState?(state: RTCIceConnectionState): void
  onIceCandidateError?(error: { url: string; errorCode: number; errorText: string }): void
  /** After each new track: always the same stream, whose tracks are swapped. */
  onRemoteStream?(stream: MediaStream): void
  /** The screen's picture or sound ended by itself. */
  onScreenEnded?(): void
  /** Takes the place of the built-in choice of qualities. */
  tuneSenders?(): void | Promise<void>
}

export type SdpText = { type: RTCSdpType; sdp: string }

const notReady = (): Promise<never> => Promise.reject(new Error('Звонок завершён'))

/** One peer connection with what it sends and receives. It knows nothing of XMPP: the owner carries its texts over. */
export class PeerMediaSession {
  readonly pc: RTCPeerConnection
  /** The object stays the same for the whole session. */
  readonly remoteStream = new MediaStream()
  localStream: MediaStream | null = null
  isClosed = false
  protected readonly hooks: PeerMediaHooks

  constructor(iceServers: RTCIceServer[], hooks: PeerMediaHooks, iceTransportPolicy: RTCIceTransportPolicy = 'all') {
    this.hooks = hooks
    this.pc = new RTCPeerConnection({ iceServers, iceTransportPolicy })
  }

  /** Opens the microphone, and the camera with `video`. Rejects with a text for the user. */
  getLocalMedia(_video: boolean): Promise<MediaStream> {
    return notReady()
  }
  isMicEnabled(): boolean {
    return false
  }
  setMicEnabled(_on: boolean): void {}
  /** Opens the chosen microphone anew; true when it is in the call. */
  replaceMicrophone(): Promise<boolean> {
    return Promise.resolve(false)
  }
  micProbeTrack(): { readyState: MediaStreamTrackState; deviceId: string; groupId: string } | null {
    return null
  }

  createOffer(_video: boolean, _capMs?: number): Promise<SdpText> {
    return notReady()
  }
  restartIceAndOffer(_capMs?: number): Promise<SdpText> {
    return notReady()
  }
  renegotiationOffer(_capMs?: number): Promise<SdpText> {
    return notReady()
  }
  createAnswer(_capMs?: number): Promise<SdpText> {
    return notReady()
  }
  setRemoteDescription(_description: SdpText): Promise<void> {
    return notReady()
  }
  /** Never rejects. */
  addIceCandidate(_candidate: RTCIceCandidateInit): Promise<void> {
    return Promise.resolve()
  }
  rollback(): Promise<void> {
    return Promise.resolve()
  }

  transceiverForMid(_mid: string): RTCRtpTransceiver | null {
    return null
  }
  addVideoTransceiver(track: MediaStreamTrack | null, direction: RTCRtpTransceiverDirection): RTCRtpTransceiver {
    return this.pc.addTransceiver(track ?? 'video', { direction })
  }
  dropTransceiver(_transceiver: RTCRtpTransceiver): void {}
  /** For the call report, in Russian. */
  transceiverSummary(): Record<string, string | null>[] {
    return []
  }

  startScreenShare(_options: Partial<DisplayCaptureOptions> = {}, _mid?: string): Promise<boolean> {
    return Promise.resolve(false)
  }
  stopScreenShare(): Promise<void> {
    return Promise.resolve()
  }
  isScreenSharing(): boolean {
    return false
  }
  isScreenTrack(_track: MediaStreamTrack): boolean {
    return false
  }
  screenShareError(): string | null {
    return null
  }
  /** The screen is on, but the call has no section for a picture yet. */
  screenNeedsSection(): boolean {
    return false
  }

  cameraTrack(): MediaStreamTrack | null {
    return null
  }
  /** The screen while it is shown, else the camera. */
  outgoingVideoTrack(): MediaStreamTrack | null {
    return null
  }
  isCamEnabled(): boolean {
    return false
  }
  openCamera(): Promise<MediaStreamTrack> {
    return notReady()
  }
  attachCamera(_mid: string, _track: MediaStreamTrack): Promise<boolean> {
    return Promise.resolve(false)
  }
  dropCamera(): Promise<void> {
    return Promise.resolve()
  }
  switchCamera(): Promise<'user' | 'environment'> {
    return notReady()
  }
  currentFacing(): 'user' | 'environment' {
    return 'user'
  }

  sampleStats(): Promise<RtcStatsSummary | null> {
    return Promise.resolve(null)
  }
  sampleMediaDiagnostics(): Promise<MediaDiagnosticsSample | null> {
    return Promise.resolve(null)
  }

  close(): void {
    this.isClosed = true
    this.pc.close()
  }
}

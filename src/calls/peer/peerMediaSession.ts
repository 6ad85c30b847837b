import { buildIceServers, sanitizeIceServers } from '@/calls/ice/iceServers'
import type { MicrophoneTrack } from '@/calls/devices/microphoneVerdict'
import {
  announceCamera,
  attachCamera,
  cameraTrack,
  type CameraSide,
  currentFacing,
  dropCamera,
  openCamera,
  switchCamera,
} from '@/calls/peer/camera'
import { replaceMicrophone } from '@/calls/peer/microphoneSwap'
import type { ScreenAudioMix } from '@/calls/peer/screenAudioMix'
import { startScreenShare, stopScreenShare } from '@/calls/peer/screenShare'
import { connectionStats } from '@/calls/stats/readStats'
import { waitIceGathering } from '@/calls/peer/gatherCandidates'
import { openCallMedia } from '@/calls/peer/openCallMedia'
import {
  describeTrack,
  findAudioSender,
  findVideoSender,
  pickAudioTransceiver,
  pickVideoTransceiver,
  tuneSenders,
} from '@/calls/peer/senders'
import { type MediaDiagnosticsSample, sampleRtcDiagnostics } from '@/calls/stats/mediaSample'
import { type RtcStatsSummary, summarizeRtcStats } from '@/calls/stats/statsSummary'
import { log } from '@/core/log/logger'
import type { DisplayCaptureOptions } from '@/core/ports'

/** What the connection tells its owner, but nothing any more once it is closed. */
export interface PeerMediaHooks {
  /** Each own address; the end of the search isn't told. */
  onIceCandidate?(candidate: RTCIceCandidate): void
  onConnectionState?(state: RTCPeerConnectionState): void
  onIceConnectionState?(state: RTCIceConnectionState): void
  onIceCandidateError?(error: { url: string; errorCode: number; errorText: string }): void
  /** The other program has closed its end, not merely fallen silent. */
  onPeerClosed?(): void
  /** After each new track: always the same stream, whose tracks are swapped. */
  onRemoteStream?(stream: MediaStream): void
  /** The screen's picture or sound ended by itself. */
  onScreenEnded?(): void
  /** Another microphone is open, or none any more. */
  onMicrophoneChange?(): void
  /** Takes the place of the built-in choice of qualities. */
  tuneSenders?(): void | Promise<void>
}

export interface SdpText {
  type: RTCSdpType
  sdp: string
}

const OVER = 'Звонок завершён'
/** A change in a running call needs no new addresses. */
const RENEGOTIATION_CAP_MS = 300

const isHeard = ({ readyState, enabled, muted }: MediaStreamTrack) => readyState === 'live' && enabled && !muted

const firstAudio = (stream: MediaStream | null) => stream?.getAudioTracks()[0]

/**
 * One peer connection with what it sends and receives. It knows nothing of XMPP: the owner carries its texts over. All
 * that belongs to the connection is kept here, since a cabin has up to nine of them at once.
 */
export class PeerMediaSession {
  readonly pc: RTCPeerConnection
  /** The object stays the same for the whole session, with one track of each kind at most. */
  readonly remoteStream = new MediaStream()
  /** The microphone, and the camera or screen. */
  localStream: MediaStream | null = null
  /** False for a stream that the owner lent: it outlives the session. */
  ownsLocalStream = true
  isClosed = false
  readonly hooks: PeerMediaHooks

  micSwap: Promise<boolean> | null = null

  /** Raised by whatever makes an opening screen useless. */
  screenRequest = 0
  screenOpening: Promise<boolean> | null = null
  screenTrack: MediaStreamTrack | null = null
  /** The screen while it takes the camera's place: a camera that is turned off then must not leave that place empty. */
  arrivingScreen: MediaStreamTrack | null = null
  screenAudio: ScreenAudioMix | null = null
  /** For the user. */
  lastScreenError: string | null = null
  audioContextFactory = (): AudioContext => new AudioContext()

  /** The camera, while the screen has its place. */
  cameraTrackBackup: MediaStreamTrack | null = null
  /** The side that was reached last, for cameras that don't tell. */
  facingSide: CameraSide | null = null
  cameraNotified = false
  cameraNotify: Promise<void> = Promise.resolve()

  constructor(
    iceServers: readonly RTCIceServer[],
    hooks: PeerMediaHooks = {},
    iceTransportPolicy: RTCIceTransportPolicy = 'all',
  ) {
    this.hooks = hooks
    this.pc = new RTCPeerConnection({
      iceServers: sanitizeIceServers(iceServers.length > 0 ? iceServers : buildIceServers().slice(0, 1)),
      iceTransportPolicy,
      bundlePolicy: 'max-bundle',
      rtcpMuxPolicy: 'require',
    })
    this.listen()
  }

  private listen(): void {
    const { pc, hooks } = this
    pc.onicecandidate = ({ candidate }) => {
      if (candidate?.candidate) hooks.onIceCandidate?.(candidate)
    }
    pc.onconnectionstatechange = () => {
      hooks.onConnectionState?.(pc.connectionState)
      if (pc.connectionState !== 'connected') return
      this.watchPeerEnd()
      void this.tuneSenders()
    }
    pc.oniceconnectionstatechange = () => hooks.onIceConnectionState?.(pc.iceConnectionState)
    pc.onicecandidateerror = ({ url, errorCode, errorText }) =>
      hooks.onIceCandidateError?.({ url, errorCode, errorText })
    // The translated descriptions name no streams: the track is all there is.
    pc.ontrack = ({ track }) => this.takeRemoteTrack(track)
  }

  private watchPeerEnd(): void {
    const transport = this.pc.getSenders()[0]?.transport
    if (!transport) return
    transport.onstatechange = () => {
      if (transport.state === 'closed' && !this.isClosed) this.hooks.onPeerClosed?.()
    }
  }

  private takeRemoteTrack(track: MediaStreamTrack): void {
    track.enabled = true
    for (const old of this.remoteStream.getTracks())
      if (old.kind === track.kind && old.id !== track.id) this.remoteStream.removeTrack(old)
    this.remoteStream.addTrack(track)
    const { kind, id, muted, enabled } = track
    const tracks = this.remoteStream.getTracks().map((other) => other.kind)
    log.info('webrtc', `remote track ${kind} ${id} muted=${muted} enabled=${enabled} tracks=${tracks.join(',')}`)
    this.hooks.onRemoteStream?.(this.remoteStream)
  }

  /** After a wait: nothing may be done any more for a session that ended meanwhile. */
  assertOpen(): void {
    if (this.isClosed) throw new Error(OVER)
  }

  /** Opens the microphone, and the camera with `video`. Rejects with a text for the user. */
  async getLocalMedia(video: boolean): Promise<MediaStream> {
    this.ownsLocalStream = true
    const stream = await openCallMedia(video)
    if (this.isClosed) {
      for (const track of stream.getTracks()) track.stop()
      throw new Error(OVER)
    }
    this.localStream = stream
    for (const track of stream.getTracks()) {
      const { kind, label, enabled } = track
      log.info('webrtc', 'local track', { kind, label, deviceId: track.getSettings().deviceId, enabled })
    }
    // The voice first: both sides tell their sections by the order.
    this.sendOrReceive('audio', stream, stream.getAudioTracks()[0])
    if (!video) return stream
    const [camera] = stream.getVideoTracks()
    if (!camera) log.error('webrtc', 'VIDEO requested but no video track')
    this.sendOrReceive('video', stream, camera)
    if (camera) announceCamera(this, true)
    return stream
  }

  private sendOrReceive(kind: 'audio' | 'video', stream: MediaStream, track: MediaStreamTrack | undefined): void {
    if (track) this.pc.addTrack(track, stream)
    else this.pc.addTransceiver(kind, { direction: 'recvonly' })
  }

  /** Sends from a stream that stays the owner's. */
  adoptLocalStream(stream: MediaStream): void {
    this.ownsLocalStream = false
    this.localStream = stream
    this.sendOrReceive('audio', stream, stream.getAudioTracks()[0])
    const [video] = stream.getVideoTracks()
    if (video) this.pc.addTrack(video, stream)
  }

  addCabinVideo(track: MediaStreamTrack, receiveToo: boolean): RTCRtpTransceiver {
    return this.pc.addTransceiver(track, { direction: receiveToo ? 'sendrecv' : 'sendonly' })
  }

  /** False when the connection has no place for a voice. */
  async replaceAdoptedAudio(track: MediaStreamTrack | null): Promise<boolean> {
    const sender = pickAudioTransceiver(this.pc.getTransceivers())?.sender
    await sender?.replaceTrack(track)
    return Boolean(sender)
  }

  /** False when the connection has no place for a picture. */
  async replaceOutboundVideo(track: MediaStreamTrack | null): Promise<boolean> {
    const sender = pickVideoTransceiver(this.pc.getTransceivers())?.sender
    if (!sender) return false
    await sender.replaceTrack(track)
    await this.tuneSenders()
    return true
  }

  /** Answers the peer's offer of a picture with one of ours; false when it offered none. */
  async bindOfferedVideo(track: MediaStreamTrack | null, direction: RTCRtpTransceiverDirection): Promise<boolean> {
    const transceiver = pickVideoTransceiver(this.pc.getTransceivers())
    if (!transceiver?.mid) return false
    transceiver.direction = direction
    await transceiver.sender.replaceTrack(track)
    await this.tuneSenders()
    return true
  }

  isMicEnabled(): boolean {
    const track = firstAudio(this.localStream)
    return track?.readyState === 'live' && track.enabled
  }
  /** The microphone stays open while it is off, so that it is back at once. One that was lost is opened anew. */
  setMicEnabled(on: boolean): void {
    for (const track of this.localStream?.getAudioTracks() ?? []) track.enabled = on
    log.info('webrtc', 'mic', on ? 'on' : 'off')
    if (on && firstAudio(this.localStream)?.readyState === 'ended') void replaceMicrophone(this)
  }
  audioSender(track?: MediaStreamTrack | null): RTCRtpSender | null {
    return this.screenAudio?.sender ?? findAudioSender(this.pc, track)
  }
  /** Opens the chosen microphone anew; true when it is in the call. */
  replaceMicrophone(): Promise<boolean> {
    return replaceMicrophone(this)
  }
  /** Null while there is none, or when it belongs to the owner. */
  micProbeTrack(): MicrophoneTrack | null {
    const track = this.ownsLocalStream && firstAudio(this.localStream)
    if (!track) return null
    const { deviceId = '', groupId = '' } = track.getSettings()
    return { readyState: track.readyState, deviceId, groupId }
  }

  /** Never fails. */
  async tuneSenders(): Promise<void> {
    if (!this.hooks.tuneSenders) return tuneSenders(this.pc, (track) => this.isScreenTrack(track))
    try {
      await this.hooks.tuneSenders()
    } catch {
      // Its owner's choice of quality; the call goes on without.
    }
  }

  videoSender(mid?: string): RTCRtpSender | null {
    return findVideoSender(this.pc, mid)
  }
  transceiverForMid(mid: string): RTCRtpTransceiver | null {
    return this.pc.getTransceivers().find((transceiver) => transceiver.mid === mid) ?? null
  }
  addVideoTransceiver(track: MediaStreamTrack | null, direction: RTCRtpTransceiverDirection): RTCRtpTransceiver {
    const streams = this.localStream ? [this.localStream] : []
    return this.pc.addTransceiver(track ?? 'video', { direction, streams })
  }
  dropTransceiver(transceiver: RTCRtpTransceiver): void {
    transceiver.sender.replaceTrack(null).catch(() => {})
    try {
      transceiver.stop()
    } catch {
      // The connection is closed, and with it the transceiver.
    }
  }
  /** For the call report, in Russian. */
  transceiverSummary(): Record<string, string | null>[] {
    try {
      return this.pc.getTransceivers().map(({ mid, direction, currentDirection, sender }) => ({
        mid,
        направление: direction,
        согласовано: currentDirection,
        отправитель: describeTrack(sender.track),
      }))
    } catch {
      return []
    }
  }

  private async describe(make: () => Promise<RTCSessionDescriptionInit>, capMs?: number): Promise<SdpText> {
    this.assertOpen()
    const description = await make()
    this.assertOpen()
    await this.pc.setLocalDescription(description)
    await waitIceGathering(this.pc, capMs)
    this.assertOpen()
    const { type, sdp } = this.pc.localDescription!
    return { type, sdp }
  }

  createOffer(video: boolean, capMs?: number): Promise<SdpText> {
    // A plain false would tell the browser to stop receiving the picture that both sides agreed on.
    const wanted = { offerToReceiveAudio: true, ...(video && { offerToReceiveVideo: true }) }
    return this.describe(() => this.pc.createOffer(wanted), capMs)
  }
  createOfferFromTransceivers(): Promise<SdpText> {
    return this.describe(() => this.pc.createOffer())
  }
  restartIceAndOffer(capMs?: number): Promise<SdpText> {
    return this.describe(() => this.pc.createOffer({ iceRestart: true }), capMs)
  }
  renegotiationOffer(capMs = RENEGOTIATION_CAP_MS): Promise<SdpText> {
    return this.describe(() => this.pc.createOffer(), capMs)
  }
  createAnswer(capMs?: number): Promise<SdpText> {
    return this.describe(() => this.pc.createAnswer(), capMs)
  }
  async setRemoteDescription(description: SdpText): Promise<void> {
    await this.pc.setRemoteDescription(description)
    void this.tuneSenders()
  }
  /** Never rejects. */
  async addIceCandidate(candidate: RTCIceCandidateInit): Promise<void> {
    try {
      await this.pc.addIceCandidate(candidate)
    } catch (error) {
      log.warn('webrtc', 'addIceCandidate failed', error)
    }
  }
  /** Takes back the offer that waits for its answer, whoever made it. */
  async rollback(): Promise<void> {
    if (this.pc.signalingState === 'have-remote-offer') await this.pc.setRemoteDescription({ type: 'rollback' })
    else if (this.pc.signalingState === 'have-local-offer') await this.pc.setLocalDescription({ type: 'rollback' })
  }

  /** While one opens, another call waits for the same. False when it didn't open: `screenShareError` says why. */
  startScreenShare(options: Partial<DisplayCaptureOptions> = {}, mid?: string): Promise<boolean> {
    return startScreenShare(this, options, mid)
  }
  stopScreenShare(): Promise<void> {
    return stopScreenShare(this)
  }
  isScreenSharing(): boolean {
    return this.screenTrack?.readyState === 'live'
  }
  isScreenTrack(track: MediaStreamTrack): boolean {
    return track === this.screenTrack
  }
  isScreenAudioOn(): boolean {
    return this.screenAudio !== null
  }
  screenShareError(): string | null {
    return this.lastScreenError
  }
  /** The screen is on, but the call has no section for a picture yet. */
  screenNeedsSection(): boolean {
    return this.isScreenSharing() && !this.pc.getSenders().some(({ track }) => track === this.screenTrack)
  }

  cameraTrack(): MediaStreamTrack | null {
    return cameraTrack(this)
  }
  /** The screen while it is shown, else the camera. */
  outgoingVideoTrack(): MediaStreamTrack | null {
    return this.isScreenSharing() ? this.screenTrack : cameraTrack(this)
  }
  isCamEnabled(): boolean {
    return cameraTrack(this)?.enabled ?? false
  }
  /** Not on a sender yet. Rejects with a text for the user. */
  openCamera(): Promise<MediaStreamTrack> {
    return openCamera(this)
  }
  /** Puts the camera on a section of the call; while the screen is there, it waits aside. */
  attachCamera(mid: string, track: MediaStreamTrack): Promise<boolean> {
    return attachCamera(this, mid, track)
  }
  dropCamera(): Promise<void> {
    return dropCamera(this)
  }
  /** Between front and rear; answers the side reached. Rejects with a text for the user. */
  switchCamera(): Promise<CameraSide> {
    return switchCamera(this)
  }
  currentFacing(): CameraSide {
    return currentFacing(this)
  }

  /** Null when the connection has nothing to tell. */
  async sampleStats(): Promise<RtcStatsSummary | null> {
    try {
      return summarizeRtcStats(await connectionStats(this.pc))
    } catch {
      return null
    }
  }
  async sampleMediaDiagnostics(): Promise<MediaDiagnosticsSample | null> {
    const sample = await sampleRtcDiagnostics(this.pc)
    if (!sample || this.isClosed) return null
    const microphone = (this.localStream?.getAudioTracks() ?? []).some(isHeard)
    return { ...sample, microphone, systemAudio: this.screenAudio !== null && isHeard(this.screenAudio.system) }
  }

  close(): void {
    if (this.isClosed) return
    this.isClosed = true
    const { pc } = this
    pc.onicecandidate = pc.onconnectionstatechange = pc.oniceconnectionstatechange = null
    pc.onicecandidateerror = pc.ontrack = null
    announceCamera(this, false)
    void stopScreenShare(this)
    if (this.ownsLocalStream) for (const track of this.localStream?.getTracks() ?? []) track.stop()
    this.localStream = null
    for (const track of this.remoteStream.getTracks()) {
      track.stop()
      this.remoteStream.removeTrack(track)
    }
    pc.close()
  }
}

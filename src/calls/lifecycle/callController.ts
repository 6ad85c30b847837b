import type { CallListener, CallMedia, CallSession } from '@/calls/lifecycle/callSession'
import { acceptIncoming } from '@/calls/lifecycle/answerCall'
import { currentCall, isMinimized, onCallEvent, setMinimized, tellState } from '@/calls/lifecycle/currentCall'
import { hangUp, rejectIncoming } from '@/calls/lifecycle/endCall'
import { dropStaleRinging } from '@/calls/lifecycle/noAnswer'
import { startOutgoing } from '@/calls/lifecycle/startCall'
import type { CameraSide } from '@/calls/peer/camera'
import type { MediaDiagnosticsSample } from '@/calls/stats/mediaSample'
import type { RtcStatsSummary } from '@/calls/stats/statsSummary'
import { screenShareBlocked, setCamOn, startScreenShare, stopScreenShare, switchCamera } from '@/calls/video/ownVideo'

const media = () => currentCall()?.media

/** One line of a description, as people compare it. */
function sdpFingerprint(sdp: string | undefined): string | null {
  const found = /^a=fingerprint:(\S+)\s+([\da-f:]+)\s*$/im.exec(sdp ?? '')
  return found ? `${found[1]!.toLowerCase()} ${found[2]!.toUpperCase()}` : null
}

/** The one-to-one call of this program, for screens and other features: there is never more than one. */
export const callController = {
  /** The answer ends the subscription. A late subscriber reads `current` first. */
  on: (listener: CallListener): (() => void) => onCallEvent(listener),
  /** None right after a call ended; one that failed stays until it is hung up. */
  get current(): CallSession | null {
    return currentCall()?.session ?? null
  },
  /** Of the current call, for who came after the events that told them. */
  get streams(): { local: MediaStream | null; remote: MediaStream | null } {
    const { localStream = null, remoteStream = null } = media() ?? {}
    return { local: localStream, remote: remoteStream?.getTracks().length ? remoteStream : null }
  },
  get minimized(): boolean {
    return isMinimized()
  },
  setMinimized,

  /** Rejects with a text for the user when no call can begin now; later failures are told as events. */
  startOutgoing: (peer: string, kinds: readonly CallMedia[]): Promise<void> => startOutgoing(peer, kinds),
  acceptIncoming,
  rejectIncoming,
  /** `silent`: without the closing tone. Settles once the peer was told, after a second at the latest. */
  hangup: hangUp,
  /** Ends a call that rang on while the page slept. */
  dropStaleRinging,

  isMicOn: (): boolean => media()?.isMicEnabled() ?? false,
  setMicOn(on: boolean): void {
    media()?.setMicEnabled(on)
    const call = currentCall()
    if (call) tellState(call)
  },
  isCamOn: (): boolean => media()?.isCamEnabled() ?? false,
  setCamOn,
  switchCamera,
  currentFacing: (): CameraSide | null => media()?.currentFacing() ?? null,

  isScreenSharing: (): boolean => media()?.isScreenSharing() ?? false,
  /** Why the screen can't be shown now, for the user. */
  screenShareBlocked,
  startScreenShare,
  stopScreenShare,
  /** Why the last capture failed, for the user. */
  screenShareError: (): string | null => media()?.screenShareError() ?? null,

  peekStats: async (): Promise<RtcStatsSummary | null> => (await media()?.sampleStats()) ?? null,
  async peekMediaDiagnostics(): Promise<MediaDiagnosticsSample | null> {
    const sampled = media()
    const sample = await sampled?.sampleMediaDiagnostics()
    return sampled === media() ? (sample ?? null) : null
  },
  /** Both ends of the encrypted connection; none until both are known. */
  dtlsFingerprints(): { local: string; remote: string } | null {
    const { localDescription, remoteDescription } = media()?.pc ?? {}
    const local = sdpFingerprint(localDescription?.sdp)
    const remote = sdpFingerprint(remoteDescription?.sdp)
    return local && remote ? { local, remote } : null
  },
}

export type CallController = typeof callController

import type { CallListener, CallMedia, CallSession } from '@/calls/lifecycle/callSession'
import type { MediaDiagnosticsSample } from '@/calls/stats/mediaSample'
import type { RtcStatsSummary } from '@/calls/stats/statsSummary'
import type { DisplayCaptureOptions } from '@/core/ports'

/** The one-to-one call of this program: there is never more than one. */
export interface CallController {
  /** The answer ends the subscription. A late subscriber reads `current` first. */
  on(listener: CallListener): () => void
  /** None right after a call ended; one that failed stays until it is hung up. */
  readonly current: CallSession | null
  readonly minimized: boolean
  setMinimized(minimized: boolean): void

  /** Rejects with a text for the user when no call can begin now; later failures are told as events. */
  startOutgoing(peer: string, media: readonly CallMedia[]): Promise<void>
  acceptIncoming(): Promise<void>
  rejectIncoming(): void
  /** `silent`: without the closing tone. Settles once the peer was told, after a second at the latest. */
  hangup(options?: { silent?: boolean }): Promise<void>
  /** Ends a call that rang on while the page slept. */
  dropStaleRinging(): void

  isMicOn(): boolean
  setMicOn(on: boolean): void
  isCamOn(): boolean
  setCamOn(on: boolean): Promise<void>
  /** Between front and rear; answers the side reached. */
  switchCamera(): Promise<CameraFacing>
  currentFacing(): CameraFacing | null

  isScreenSharing(): boolean
  /** Why the screen can't be shown now, for the user. */
  screenShareBlocked(): string | null
  startScreenShare(options?: Partial<DisplayCaptureOptions>): Promise<boolean>
  stopScreenShare(): Promise<void>
  /** Why the last capture failed, for the user. */
  screenShareError(): string | null

  peekStats(): Promise<RtcStatsSummary | null>
  peekMediaDiagnostics(): Promise<MediaDiagnosticsSample | null>
  /** Both ends of the encrypted line; none until both are known. */
  dtlsFingerprints(): { local: string; remote: string } | null
}

export type CameraFacing = 'user' | 'environment'

const noCall = (): Promise<never> => Promise.reject(new Error('Не подключены'))
const settled = () => Promise.resolve()

export const callController: CallController = {
  on: () => () => {},
  current: null,
  minimized: false,
  setMinimized: () => {},
  startOutgoing: noCall,
  acceptIncoming: settled,
  rejectIncoming: () => {},
  hangup: settled,
  dropStaleRinging: () => {},
  isMicOn: () => false,
  setMicOn: () => {},
  isCamOn: () => false,
  setCamOn: settled,
  switchCamera: noCall,
  currentFacing: () => null,
  isScreenSharing: () => false,
  screenShareBlocked: () => 'Звонок ещё не начался',
  startScreenShare: () => Promise.resolve(false),
  stopScreenShare: settled,
  screenShareError: () => null,
  peekStats: () => Promise.resolve(null),
  peekMediaDiagnostics: () => Promise.resolve(null),
  dtlsFingerprints: () => null,
}

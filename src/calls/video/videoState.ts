import { signal } from '@/core/signal'
import { taskQueue } from '@/core/taskQueue'
import type { ContentRef } from '@/calls/sdp/sdpToJingle'

/** Our own picture, offered and not answered yet. */
export interface PendingContentAdd {
  /** Its section in our descriptions. */
  name: string
  transceiver: RTCRtpTransceiver
  stopTimer: () => void
  /** The peer took an earlier one that we had given up, and refuses this one while that stands on its side. */
  isBlocked?: boolean
}

/** The one picture that a call can have, and how both sides stand to it. */
export interface VideoState {
  /** `mid`: its section in our descriptions. */
  content?: ContentRef & { mid: string }
  peerSends: boolean
  contentAdd?: PendingContentAdd
  /** Ours is being prepared, before it is sent: the `token` that it began with. Else 0. */
  starting: number
  /** The peer's came meanwhile and goes first. */
  yieldAsked: boolean
  /** A change of the picture holds the connection's descriptions. */
  negotiating: boolean
  screenShared: boolean
  /** The user's choice of a screen, until it is shown. */
  screenStarting?: Promise<boolean>
  cameraOpening: boolean
  /** As the user pressed last: what is still under way follows that. */
  cameraWanted: boolean
  /** Moves when ours is given up: whoever still prepares it stops. */
  token: number
  /** The peer's program can't take a picture. */
  unsupported: boolean
  /** Ours that gave way to the peer's, and those that were taken back: late answers to them mean nothing. */
  yielded: Set<string>
  abandoned: Set<string>
  /**
   * What the numbers of header extensions mean in offers of ours that were taken back. Chromium never frees them, and
   * once it had to refuse a description for that it takes none at all any more.
   */
  readonly extensions: Map<string, string>
  retries: number
  /** Told when one of ours is no longer being prepared or offered, whatever came of it. */
  readonly stepEnds: ReturnType<typeof signal>
  /** What the peer hears of ours. */
  readonly inOrder: ReturnType<typeof taskQueue>
  /** What the peer adds and takes away: after quick presses the next one comes while the last is still being taken. */
  readonly peerInOrder: ReturnType<typeof taskQueue>
}

export const newVideoState = (): VideoState => ({
  peerSends: false,
  starting: 0,
  yieldAsked: false,
  negotiating: false,
  screenShared: false,
  cameraOpening: false,
  cameraWanted: false,
  token: 0,
  unsupported: false,
  yielded: new Set(),
  abandoned: new Set(),
  extensions: new Map(),
  retries: 0,
  stepEnds: signal(),
  inOrder: taskQueue(),
  peerInOrder: taskQueue(),
})

import { taskQueue } from '@/core/taskQueue'
import type { ContentRef } from '@/calls/sdp/sdpToJingle'

/** Our own picture, offered and not answered yet. */
export interface PendingContentAdd {
  /** Its section in our descriptions. */
  name: string
  transceiver: RTCRtpTransceiver
  stopTimer: () => void
}

/** The one picture that a call can have, and how both sides stand to it. */
export interface VideoState {
  /** `mid`: its section in our descriptions. */
  content?: ContentRef & { mid: string }
  peerSends: boolean
  contentAdd?: PendingContentAdd
  /** Ours is being prepared, before it is sent. */
  starting: boolean
  /** The peer's came meanwhile and goes first. */
  yieldAsked: boolean
  /** A change of the picture holds the connection's descriptions. */
  negotiating: boolean
  screenShared: boolean
  cameraOpening: boolean
  /** Moves when ours is given up: whoever still prepares it stops. */
  token: number
  /** The peer's program can't take a picture. */
  unsupported: boolean
  /** Ours that gave way to the peer's, and those that were taken back: late answers to them mean nothing. */
  yielded: Set<string>
  abandoned: Set<string>
  retries: number
  readonly inOrder: ReturnType<typeof taskQueue>
}

export const newVideoState = (): VideoState => ({
  peerSends: false,
  starting: false,
  yieldAsked: false,
  negotiating: false,
  screenShared: false,
  cameraOpening: false,
  token: 0,
  unsupported: false,
  yielded: new Set(),
  abandoned: new Set(),
  retries: 0,
  inOrder: taskQueue(),
})

import type { ContentRef } from '@/calls/sdp/sdpToJingle'

/** The one picture that a call can have, and how both sides stand to it. */
export interface VideoState {
  /** `mid`: its section in our descriptions. */
  content?: ContentRef & { mid: string }
  peerSends: boolean
}

export const newVideoState = (): VideoState => ({ peerSends: false })

export type CallMedia = 'audio' | 'video'
export type CallDirection = 'outgoing' | 'incoming'
export type CallState = 'proposing' | 'ringing' | 'connecting' | 'active' | 'ended' | 'failed'

/** A one-to-one call as screens see it. Every event brings a new copy. */
export interface CallSession {
  /** Also names the call in every signal. */
  readonly id: string
  /** The bare JID. */
  readonly peerJid: string
  readonly direction: CallDirection
  readonly media: readonly CallMedia[]
  readonly state: CallState
  readonly startedAt: number
  /** Both called each other at once, and the user's own call became this one. */
  readonly crossed?: true
  /** Why it failed or ended, or a warning while it goes on. */
  readonly error?: string
  /** A hint while it waits for the microphone, or for somebody to ring. */
  readonly note?: string
  /** When the peer answered; his microphone isn't open yet, and he may still be asked for it. */
  readonly answeredAt?: number
  /** A device of the peer can't ring before the user has compared its fingerprint. */
  readonly silentDevice?: boolean
  readonly iceState?: RTCIceConnectionState
  /** The own camera or screen waits for the peer's consent. */
  readonly videoPending?: boolean
  /** The peer sends a picture; undefined while nothing was said about it. */
  readonly remoteVideo?: boolean
}

export type CallEvent =
  | { type: 'state'; session: CallSession }
  | { type: 'ui'; minimized: boolean }
  | { type: 'local-stream' | 'remote-stream'; stream: MediaStream }
  /** Something for the user to know. */
  | { type: 'toast'; message: string }
  /** An outgoing call failed to start. */
  | { type: 'error'; message: string }

export type CallListener = (event: CallEvent) => void

/** Only a live call blocks another one. */
export const isLiveCall = (session: CallSession | null | undefined): session is CallSession =>
  session != null && session.state !== 'ended' && session.state !== 'failed'

/** Its connection failed, which a report can explain. A friend who talks to somebody else, or no line, needs none. */
export const hasBroken = ({ state, iceState }: CallSession): boolean => state === 'failed' && iceState !== undefined

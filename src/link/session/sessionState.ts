import { observableStore } from '@/core/observableStore'
import type { LinkKind } from '@/link/frames/packet'
import type { TrustedMode } from '@/link/frames/packetBodies'

/**
 * seek: looks for the contact's computer; out: asked and waits; pin: a password is checked; in: somebody asks the user;
 * up: runs; ask: the connection was lost for good, and the user may try again.
 */
export type LinkPhase = 'idle' | 'seek' | 'out' | 'pin' | 'in' | 'ask' | 'up'

/** The program's one session with another device. A new object on every change. */
export interface LinkSessionState {
  readonly phase: LinkPhase
  /** The contact's bare JID. This and the next four are empty while there is none. */
  readonly peer: string
  readonly peerName: string
  /** The number of the contact's device. */
  readonly peerId: string
  readonly peerKind: LinkKind | ''
  readonly sid: string
  /** This device asked. */
  readonly caller: boolean
  /** What the screens say about it, also how the last one ended. */
  readonly note: string
  /** The connection broke and is being restored. */
  readonly lost: boolean
  /** It wants its window, and its outcome as a toast. */
  readonly win: boolean
  /** Only in a session by a grant: what the grant allows. */
  readonly trusted?: TrustedMode
}

export const IDLE_SESSION: LinkSessionState = {
  phase: 'idle',
  peer: '',
  peerName: '',
  peerId: '',
  peerKind: '',
  sid: '',
  caller: false,
  note: '',
  lost: false,
  win: false,
}

/** Screens may use it as a hook; only the session's operations change it. */
export const useLinkSession = observableStore<LinkSessionState>(() => IDLE_SESSION)

export const getLinkSession = (): LinkSessionState => useLinkSession.getState()

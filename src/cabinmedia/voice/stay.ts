import type { SameAccount } from '@/xmpp/client/captureSession'
import type { VoiceHandle } from '@/calls/voice/voiceOwnership'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import type { CabinMicrophone } from '@/cabinmedia/microphone/cabinMicrophone'
import type { Revivals } from '@/cabinmedia/microphone/revivals'

export interface JoinOptions {
  /** The microphone is open, but off. */
  startMuted?: boolean
  /** No microphone is opened. */
  listenOnly?: boolean
  /** The chat isn't told of the call. */
  silent?: boolean
  /** How the room is entered again after a lost server connection, where that takes more than joining it. */
  rejoinMuc?: (room: string) => Promise<unknown>
}

/**
 * One stay in the voice of a room, from the wish to enter until the goodbye. Whatever waits keeps the record and goes
 * on while `isCurrentStay`, so nothing of an old stay reaches the next one.
 */
export interface Stay {
  /** Bare. */
  readonly room: string
  readonly myNick: string
  /** The own bare JID. */
  readonly account: string
  readonly sameAccount: SameAccount
  readonly options: JoinOptions
  /** Entering: the others don't call yet. */
  joining: boolean
  /** The room has heard of us. */
  entered: boolean
  /** The room's chat says that there is a call. */
  announced?: true
  /** When he entered or called the others, until the first one comes. */
  awaitsFirstSince?: number
  /** The connection to the server is lost, and the voice held meanwhile. */
  offline: boolean
  /** Ends the voice when the server connection stays lost. */
  dropTimer?: ReturnType<typeof setTimeout>
  /** Until then a cabin must have its voice back. */
  reconnectDeadline?: number
  resuming: boolean
  /** Pictures that are held back meanwhile. */
  readonly parkedVideoTracks: Set<MediaStreamTrack>
  ownership: VoiceHandle | null

  /** What every member gets: the microphone, or a silent track. Only the stay stops it, never a connection. */
  localStream: MediaStream | null
  /** The silent track of somebody who only listens. */
  listenerTrack: MediaStreamTrack | null
  micOn: boolean
  /** How often the microphone was switched off: whatever opens one meanwhile is out of date. */
  microphoneOffs: number
  callAudio: 'off' | 'listening' | 'talking'
  readonly microphone: {
    /** What the captured one goes through in a cabin. */
    cabin: CabinMicrophone | null
    /** What all members last got of it; null when some didn't. */
    sent: MediaStreamTrack | null
    routing: 'idle' | 'applying' | 'failed'
    /** Raised by each wish: an older one is out of date. */
    request: number
    opening: Promise<unknown> | null
    /** The user chose another device, which isn't open yet. */
    choiceWaits: boolean
    revivals: Revivals
  }

  readonly camera: {
    /** The running one. */
    track: MediaStreamTrack | null
    /** Raised by each wish: an older one is out of date. */
    request: number
    opening: Promise<void> | null
    flipping: Promise<void> | null
  }

  iceServers: readonly RTCIceServer[]
  /** By session id. */
  readonly peers: Map<string, PeerSession>
  /** The current one of each member, by room, "/" and nick. */
  readonly byOccupant: Map<string, PeerSession>
  /** When a member's last presence came that said he is in voice. */
  readonly presenceAt: Map<string, number>
  /** When a member entered the voice, which later presences don't change. */
  readonly enteredAt: Map<string, number>
  /** Who is in voice and ready, by nick, whether or not we reach him. */
  readonly readyNicks: Set<string>
  /** How often a member was called again who never connected. */
  readonly initialRetries: Map<string, number>
  /** Offers and answers whose result is awaited. */
  readonly pendingInitialIqIds: Set<string>
  /** The next word to the room about broken links. */
  pairReport?: ReturnType<typeof setTimeout>
  /** Run once, when the stay ends. */
  readonly cleanUps: (() => void)[]

  /** Calls a member unless he has a session. Here since whoever mends a session would import it in a circle. */
  callMember(nick: string): void
}

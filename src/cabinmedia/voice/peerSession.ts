import type { CandidateIssue } from '@/calls/ice/candidateIssues'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import type { IceCredentials } from '@/calls/sdp/candidates'
import type { PeerState } from '@/cabinmedia/voice/roomCallSnapshot'
import type { Stay } from '@/cabinmedia/voice/stay'
import type { Element } from '@/xmpp/client/createXmppClient'

/** What a session that never connected failed of, where something can still be done about it. */
export type FailureOrigin = 'initial-deadline' | 'initial-security' | 'initial-authorization'

type PeerTimer = 'connect' | 'recover' | 'disconnect' | 'away' | 'candidates'

/** The connection to one other member. A member who comes back gets a new one: compare records, not nicks. */
export interface PeerSession {
  readonly stay: Stay
  readonly nick: string
  readonly occupantJid: string
  /** Whose device it is: known also while he is away from the room. */
  readonly person: string
  readonly sid: string
  /** "outgoing": we made the offer. */
  readonly direction: 'outgoing' | 'incoming'
  readonly webrtc: PeerMediaSession
  state: PeerState
  /** For the user. */
  error?: string
  failureOrigin?: FailureOrigin

  own: IceCredentials | null
  localOfferSdp: string
  /** Our last description: the addresses in it aren't sent again. */
  toldSdp: string
  /** What was sent besides offer and answer: a refusal counts only when it answers one of these. */
  readonly sentIqIds: Set<string>
  /** When our offer left; 0 before. */
  initiateSentAt: number
  /** The other side's description is applied. */
  remoteSet: boolean
  remoteAnswerApplying: boolean
  /** Both sides know of the session: addresses may follow. */
  jingleReady: boolean
  /** Our offer or answer got its result. */
  localSignalAcknowledged: boolean
  pendingLocalIce: RTCIceCandidate[]
  pendingRemoteIce: RTCIceCandidateInit[]
  /** All that the other side ever had: others mean new credentials. */
  readonly remoteUfrags: string[]
  iceCandidateIssues: CandidateIssue[]

  everConnected: boolean
  /** The deadline for the media runs, after that for the signalling. */
  mediaConnectStarted: boolean
  /** Called again soon; or not any more. */
  initialRetry?: 'scheduled' | 'limit'

  recovering: boolean
  /** Repairs since it was last connected. */
  recoveries: number
  /** Due, but the connection to the server is lost. */
  needsRecovery: boolean
  /** When it broke; 0 while it is whole. */
  brokenAt: number
  /** The member is silent: he mends it when he is back. */
  awaitingReturn: boolean
  /** New addresses are being agreed on; `buffer` waits for the answer to ours. */
  restart: { lead: boolean; buffer: Element[] } | null

  /** Set while the member is away from the room but still heard. */
  away: { since: number; activity: number | null; flat: number } | null
  readonly timers: Partial<Record<PeerTimer, ReturnType<typeof setTimeout>>>
}

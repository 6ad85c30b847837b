import type { IceCredentials } from '@/calls/sdp/candidates'
import type { RestartDialect } from '@/calls/sdp/restartRules'

/** How long the answer to our restart may take once both hear each other again. */
export const RESTART_ANSWER_MS = 5000

/** How the mending of a broken connection stands. */
export interface RestartState {
  /** 0 while the connection is whole. */
  recoveringSince: number
  ownRestarts: number
  peerRestarts: number
  /** Moves with each new step: whoever waited for an older one drops its result. */
  token: number
  /** Our new offer looks for addresses; `recovered`: the connection came back meanwhile. */
  gathering?: { token: number; recovered: boolean }
  /** Waits for the line to the server. */
  wanted: boolean
  /** Ours is under way: not answered yet. */
  ownPending: boolean
  answeringPeer: boolean
  /** New addresses wait for the description that they belong to. */
  holdLocalIce: boolean
  /** Of the peer, for the next offer. */
  dialect: RestartDialect
  /** Of the offer that is out. */
  offerDialect: RestartDialect
  offerOut: boolean
  /** Our credentials from before that offer: the peer knows us by these until it answers. */
  takenOwn?: IceCredentials
  /** That offer took the place of one that was never answered. */
  replacedUnanswered: boolean
  offerAcked: boolean
  offerInFlight: boolean
  /** The peer's new credentials while they are being applied. */
  pendingRemoteUfrag: string
  ignoredUfrags: Set<string>
  /** Devices of the peer that said that they don't know the call. */
  deadResources: Set<string>
  /** The peer's address was guessed from its presence. */
  peerGuessed: boolean
  /** Stop the timers that run. */
  stopDeadline?: () => void
  stopTimer?: () => void
}

export const newRestartState = (): RestartState => ({
  recoveringSince: 0,
  ownRestarts: 0,
  peerRestarts: 0,
  token: 0,
  wanted: false,
  ownPending: false,
  answeringPeer: false,
  holdLocalIce: false,
  dialect: 'info',
  offerDialect: 'info',
  offerOut: false,
  replacedUnanswered: false,
  offerAcked: false,
  offerInFlight: false,
  pendingRemoteUfrag: '',
  ignoredUfrags: new Set(),
  deadResources: new Set(),
  peerGuessed: false,
})

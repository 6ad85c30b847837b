import type { IceCredentials } from '@/calls/sdp/candidates'
import type { RestartDialect } from '@/calls/sdp/restartRules'

/*
 * A broken connection is mended by a restart: one side offers new addresses, the other one answers with its own.
 *
 *   nobody's turn ─ beginOwnRestart ─▶ ours: we look for addresses ─ noteRestartOffered ─▶ ours: the offer is out
 *   nobody's turn ─ beginPeersRestart ─▶ the peer's: we look for our answer
 *
 * Each way leads back to nobody's turn: the answer came (noteRestartAnswered) or left (endPeersRestart), the old way
 * came back by itself (noteRecovered, dropRestartOffer), or ours takes too long (giveUpTurn). Then the offer is still
 * out, and an answer to it still counts, but a new one may leave, and the peer's goes first. Only these steps change
 * whose turn it is and what is out.
 */

/** How long the answer to our restart may take once both hear each other again. */
export const RESTART_ANSWER_MS = 5000

/** Our restart, from the moment it leaves until it is answered or taken back. */
interface RestartOffer {
  dialect: RestartDialect
  /** Our credentials from before it: the peer knows us by these until it answers. */
  before: IceCredentials | undefined
  /** It took the place of one that was never answered. */
  replacesUnanswered: boolean
  /** "acked": some reply came, or nobody waits for one any more. "replaced": we look for addresses for the next one. */
  delivery: 'on its way' | 'acked' | 'replaced'
}

/** How the mending of a broken connection stands. */
export interface RestartState {
  /** 0 while the connection is whole. */
  recoveringSince: number
  ownRestarts: number
  peerRestarts: number
  /** Whose restart is under way. Outside this file, this and the next two are only read. */
  readonly turn?: 'ours' | 'peers'
  readonly offer?: Readonly<RestartOffer>
  /** Moves when what is under way is replaced or dropped: whoever waited for that drops its result. */
  readonly token: number
  /** Our new offer looks for addresses; `recovered`: the connection came back meanwhile. */
  gathering?: { token: number; recovered: boolean }
  /** New addresses wait for the description that they belong to. */
  holdLocalIce: boolean
  /** Waits for the connection to the server. */
  wanted: boolean
  /** Of the peer, for the next offer. */
  dialect: RestartDialect
  /** The peer's new credentials while they are being applied. */
  pendingRemoteUfrag: string
  /** Of restarts of the peer's that gave way to ours. */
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
  holdLocalIce: false,
  wanted: false,
  dialect: 'info',
  pendingRemoteUfrag: '',
  ignoredUfrags: new Set(),
  deadResources: new Set(),
  peerGuessed: false,
})

type Changeable = { -readonly [Field in keyof RestartState]: RestartState[Field] }

/** We begin to look for new addresses. An offer that is still out can be answered until the next one leaves. */
export function beginOwnRestart(restart: Changeable): { token: number; recovered: boolean } {
  const gathering = { token: ++restart.token, recovered: false }
  restart.gathering = gathering
  restart.ownRestarts++
  restart.turn = 'ours'
  restart.wanted = false
  restart.holdLocalIce = true
  if (restart.offer) restart.offer = { ...restart.offer, delivery: 'replaced' }
  return gathering
}

/** Both hear each other while we still look: what we find is dropped. */
export function noteRecovered(restart: Changeable): void {
  const { gathering, token } = restart
  if (!gathering || gathering.recovered) return
  gathering.recovered = true
  // Only our own search stops: an answer to the peer's restart must still leave.
  if (gathering.token === token) restart.token++
}

/** The search is over. Unless its offer has left, ours no longer counts as under way. */
export function endGathering(restart: Changeable, gathering: RestartState['gathering']): void {
  if (restart.gathering !== gathering) return
  restart.gathering = undefined
  if (restart.turn === 'peers') return
  restart.turn = undefined
  restart.holdLocalIce = false
}

/** Our new addresses leave. `known`: the credentials that the peer knows us by. */
export function noteRestartOffered(restart: Changeable, known: IceCredentials | undefined): void {
  const { offer: former, dialect } = restart
  const before = former ? former.before : known
  restart.gathering = undefined
  restart.turn = 'ours' // it may have been given up during the search
  restart.offer = { dialect, before, replacesUnanswered: former !== undefined, delivery: 'on its way' }
}

/** The same offer leaves once more, in the way that every program understands. */
export function noteRestartRepeated(restart: Changeable): void {
  if (restart.offer) restart.offer = { ...restart.offer, dialect: 'info', delivery: 'on its way' }
}

export function noteRestartAcked(restart: Changeable, token: number): void {
  if (restart.token === token && restart.offer) restart.offer = { ...restart.offer, delivery: 'acked' }
}

/** A new restart of ours has to wait for what is under way. */
export const isRestartBusy = ({ gathering, turn }: RestartState): boolean => gathering !== undefined || turn === 'peers'

/** It is on its way, and nobody knows yet whether it arrives. */
export const isRestartOnItsWay = ({ offer }: RestartState): boolean => offer?.delivery === 'on its way'

/** The peer's answer is in force: nothing is out any more. */
export function noteRestartAnswered(restart: Changeable): void {
  restart.offer = undefined
  giveUpTurn(restart)
}

/** We may send a new one, and the peer's would go first. An answer to the old one still counts. */
export function giveUpTurn(restart: Changeable): void {
  if (restart.turn === 'ours') restart.turn = undefined
}

/** The connection is whole without it. Answers the credentials that the peer knows us by. */
export function dropRestartOffer(restart: Changeable): IceCredentials | undefined {
  const { offer } = restart
  restart.token++
  restart.offer = undefined
  restart.holdLocalIce = false
  giveUpTurn(restart)
  return offer?.before
}

/** The peer restarts, and we answer: ours ends. Answers the token of this step. */
export function beginPeersRestart(restart: Changeable, ufrag: string): number {
  restart.turn = 'peers'
  restart.offer = undefined
  restart.holdLocalIce = true
  restart.pendingRemoteUfrag = ufrag
  return ++restart.token
}

/** Our answer has left, or couldn't. Its reply may get lost, and the peer's next restart must find us free. */
export function endPeersRestart(restart: Changeable, ufrag: string): void {
  restart.turn = undefined
  restart.holdLocalIce = false
  if (restart.pendingRemoteUfrag === ufrag) restart.pendingRemoteUfrag = ''
}

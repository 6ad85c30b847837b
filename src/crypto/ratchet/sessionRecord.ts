import { toBinaryString, type Bytes } from '@/core/bytes'
import type { MissingSession } from '@/crypto/worker/protocol'
import type { KeyPair } from './curve'

/*
 * All sessions with one device. One is open, and sends. The others read what comes late, and open again when the other side
 * goes on in them. What nobody stores, such as places, music and the signals of calls, goes "in passing": it comes all the
 * time, and whoever is away never needs it.
 *
 * | A session                  | begins                                         | takes                      | goes, once closed                        |
 * | -------------------------- | ---------------------------------------------- | -------------------------- | ---------------------------------------- |
 * | for texts                  | when the last one is full, or may be forgotten | 900, of them 20 in passing | as the oldest of 40                      |
 * | beside that one            | when it has had its 20                         | 900 in passing             | as the oldest of 20 without an answer    |
 * | of the other side's beside | when we see something of it                    | our answers, for an hour   | as the oldest of 4, or 10 if we answered |
 * | out of a backup            | when that is restored                          | nothing: it only reads     | as the oldest of 40                      |
 */

export const BaseKeyOwner = { OURS: 1, THEIRS: 2 } as const
export const ChainKind = { SENDING: 1, RECEIVING: 2 } as const

export interface Chain {
  chainType: (typeof ChainKind)[keyof typeof ChainKind]
  /** `counter`: the last message key derived, −1 for none. The key is gone once the chain is closed. */
  chainKey: { counter: number; key?: Bytes }
  /** Seeds derived ahead and not used yet, by counter. */
  messageKeys: Map<number, Bytes>
}

/** One session. Byte arrays inside are never changed in place, so copies may share them. */
export interface SessionState {
  /** The remote device's. */
  registrationId?: number
  protocolVersion: string
  currentRatchet: {
    rootKey: Bytes
    lastRemoteEphemeralKey: Bytes
    /** Counter of the last message of our previous sending chain. */
    previousCounter: number
    ephemeralKeyPair: KeyPair
  }
  indexInfo: {
    baseKey: Bytes
    baseKeyType: (typeof BaseKeyOwner)[keyof typeof BaseKeyOwner]
    /** −1 while the session is open, else the time when it was closed. */
    closed: number
    remoteIdentityKey: Bytes
  }
  /** Receiving chains closed by a ratchet step, oldest first. */
  oldRatchetList: { added: number; ephemeralKey: Bytes }[]
  /** Repeated in our messages until the other side has answered for the first time. */
  pendingPreKey?: { signedKeyId: number; baseKey: Bytes; preKeyId?: number }
  /** The key of the closed session that takes what nobody stores, once this one has had its share of that. */
  beside?: string
  /**
   * When the session began with something that nobody stores. Gone once a text came in it, or an answer to what was sent in
   * it: until then the other side may have forgotten it.
   */
  begunInPassing?: number
  /** Begun in passing, but the other side goes on in it as soon as it reads what went there: a text, or our answer. */
  isAwaited?: true
  /** By the binary string of the chain's ratchet key: ours for a sending chain, the remote one for a receiving chain. */
  chains: Map<string, Chain>
}

/**
 * How many messages go in one chain. Whoever was away keeps the keys of 1000 that he skips: up to here he can read them in
 * any order, with some room left for those that don't wait for the next session. It takes weeks of unanswered texts.
 */
const CHAIN_LIMIT = 900
/**
 * How many of them may be places, music and signals, which nobody stores. A place every 15 s takes five minutes, and would
 * use up the rest in a few hours. A device that they pass by keeps a key for each.
 */
const PASSING_LIMIT = 20

const SESSION_LIMIT = 40
/** Of sessions that we began in passing and the other side never answered. Places fill these in three days. */
const UNANSWERED_LIMIT = 20
/**
 * Of sessions that the other side began in passing. Whoever looks at a friend's place now and then gets another one each
 * time, with up to 900 skipped keys, and she goes on in the last one alone.
 */
const PASSED_LIMIT = 4
/** Of those in which we answered, for she goes on in the last one whose answer reached her. */
const ANSWERED_LIMIT = 10
/** Of the keys that one of those skipped. Only what is on its way at that moment may still need them. */
const PASSED_KEYS = 20
/** On the road, places fill two or three sessions in that time: both sides still have them. */
const REMEMBERED_MS = 60 * 60 * 1000
const OLD_RATCHET_LIMIT = 10
/**
 * Beyond the usual limit, chains are kept while they hold keys of messages that haven't come: a group's missed messages
 * are read from its archive while the conversation goes on, and ten exchanges can be a matter of seconds.
 */
const AWAITED_KEYS_LIMIT = 2000
const AWAITED_KEYS_MS = 14 * 24 * 60 * 60 * 1000

export const isOpen = (session: SessionState): boolean => session.indexInfo.closed === -1

const isBegunHere = (session: SessionState): boolean => session.indexInfo.baseKeyType === BaseKeyOwner.OURS

/** The chain that our next message belongs to. */
export const sendingChain = (session: SessionState): Chain | undefined =>
  session.chains.get(toBinaryString(session.currentRatchet.ephemeralKeyPair.pubKey))

const hasRoom = (session: SessionState | undefined, limit = CHAIN_LIMIT): boolean =>
  ((session && sendingChain(session))?.chainKey.counter ?? Infinity) < limit

/** A copy to try something on: changes to it leave the original alone. */
export const copySession = (session: SessionState): SessionState => ({
  ...session,
  currentRatchet: { ...session.currentRatchet },
  indexInfo: { ...session.indexInfo },
  oldRatchetList: [...session.oldRatchetList],
  chains: new Map(
    Array.from(session.chains, ([key, chain]) => [
      key,
      { ...chain, chainKey: { ...chain.chainKey }, messageKeys: new Map(chain.messageKeys) },
    ]),
  ),
})

function pruneOldChains(session: SessionState): void {
  const beyondLimit = session.oldRatchetList.toSorted((a, b) => a.added - b.added).slice(0, -OLD_RATCHET_LIMIT)
  let room = AWAITED_KEYS_LIMIT
  for (const entry of beyondLimit.toReversed()) {
    const name = toBinaryString(entry.ephemeralKey)
    const awaited = session.chains.get(name)?.messageKeys.size ?? 0
    if (awaited > 0 && awaited <= room && Date.now() - entry.added < AWAITED_KEYS_MS) {
      room -= awaited
      continue
    }
    console.debug('Deleting chain closed at', entry.added)
    session.chains.delete(name)
    session.oldRatchetList.splice(session.oldRatchetList.indexOf(entry), 1)
  }
}

/**
 * Closed sessions keep skipped keys within the same limits. Versions that don't know places from texts leave 900 for each
 * four hours of a friend's places.
 */
function pruneSkippedKeys(closed: readonly SessionState[]): void {
  let room = AWAITED_KEYS_LIMIT
  for (const { chains, indexInfo } of closed.toReversed())
    for (const { messageKeys } of chains.values()) {
      room -= messageKeys.size
      if (room < 0 && Date.now() - indexInfo.closed >= AWAITED_KEYS_MS) messageKeys.clear()
    }
}

/** All sessions with one device: the open one that sends, and closed ones that still read late messages. */
export class SessionRecord {
  readonly sessions: Map<string, SessionState>
  /** When the latest archived message was sent that was read from the device, or our last session began. */
  readUpTo: number

  constructor(sessions = new Map<string, SessionState>(), readUpTo = 0) {
    this.sessions = sessions
    this.readUpTo = readUpTo
  }

  /**
   * Notes that a message was read. Answers whether it tells in which session the other side goes on: each group has an
   * archive of its own, and what is read there can be older than what was read before.
   */
  noteRead(sentAt: number | undefined): boolean {
    if (sentAt === undefined) return true
    const isLatest = sentAt >= this.readUpTo
    if (isLatest) this.readUpTo = Math.min(sentAt, Date.now()) // some servers' clocks are ahead
    return isLatest
  }

  getOpenSession(): SessionState | undefined {
    const open = [...this.sessions.values()].filter(isOpen)
    if (open.length > 1) throw new Error('Datastore inconsistensy: multiple open sessions')
    return open[0]
  }

  hasOpenSession(): boolean {
    return typeof this.getOpenSession()?.registrationId === 'number'
  }

  /** The session that takes what nobody stores, in place of the open one. */
  getSessionBeside(): SessionState | undefined {
    const open = this.getOpenSession()
    const beside = this.sessions.get(open?.beside ?? '')
    // An old text can wake an earlier session, and the other side has forgotten what went beside that one.
    const isLast = beside === [...this.sessions.values()].findLast(isBegunHere)
    return isLast && hasRoom(beside) && !hasRoom(open, PASSING_LIMIT) ? beside : undefined
  }

  /** Whether the other side may have forgotten the open session. What nobody stores can still go in one of our own. */
  isOpenOneDoubtful(passing: boolean): boolean {
    const { begunInPassing = Infinity, pendingPreKey } = this.getOpenSession() ?? {}
    return Date.now() - begunInPassing > REMEMBERED_MS && !(passing && pendingPreKey)
  }

  /** Which session should begin before the next message, so that the other side finds its key however long it was away. */
  missingSession(passing: boolean): MissingSession | null {
    if (!this.hasOpenSession()) return 'first'
    if (this.isOpenOneDoubtful(passing)) return 'next'
    const isReady = hasRoom(this.getOpenSession(), passing ? PASSING_LIMIT : CHAIN_LIMIT)
    return isReady || (passing && this.getSessionBeside()) ? null : 'next'
  }

  /** A session that the other side started with this base key. */
  getSessionByBaseKey(baseKey: Bytes): SessionState | undefined {
    const session = this.sessions.get(toBinaryString(baseKey))
    if (session?.indexInfo.baseKeyType !== BaseKeyOwner.OURS) return session
    console.debug('Tried to lookup a session using our basekey')
    return undefined
  }

  /** The closed sessions, earliest closed first, then the open one. */
  getSessions(): SessionState[] {
    const age = (session: SessionState) => (isOpen(session) ? Infinity : session.indexInfo.closed)
    return [...this.sessions.values()].toSorted((a, b) => (age(a) === age(b) ? 0 : age(a) - age(b)))
  }

  /** Stores a new or changed session and drops what exceeds the limits. The open session always stays. */
  updateSessionState(session: SessionState): void {
    pruneOldChains(session)
    this.sessions.set(toBinaryString(session.indexInfo.baseKey), session)
    const closed = this.getSessions().filter((stored) => !isOpen(stored))
    const passing = closed.filter(({ begunInPassing }) => begunInPassing)
    for (const { messageKeys } of passing.flatMap(({ chains }) => [...chains.values()]))
      for (const counter of [...messageKeys.keys()].slice(0, -PASSED_KEYS)) messageKeys.delete(counter)
    const [unawaited, awaited] = [passing.filter((one) => !one.isAwaited), passing.filter((one) => one.isAwaited)]
    this.drop([
      ...unawaited.filter(isBegunHere).slice(0, -UNANSWERED_LIMIT),
      ...unawaited.filter((one) => !isBegunHere(one)).slice(0, -PASSED_LIMIT),
      ...awaited.filter((one) => !isBegunHere(one)).slice(0, -ANSWERED_LIMIT),
    ])
    pruneSkippedKeys(closed)
    this.drop(this.getSessions().slice(0, -SESSION_LIMIT))
  }

  private drop(sessions: readonly SessionState[]): void {
    for (const { indexInfo } of sessions) {
      console.debug('Deleting session closed at', indexInfo.closed)
      this.sessions.delete(toBinaryString(indexInfo.baseKey))
    }
  }

  archiveCurrentState(): void {
    const open = this.getOpenSession()
    if (!open) return
    console.debug('closing session')
    open.indexInfo.closed = Date.now()
    this.updateSessionState(open)
  }

  promoteState(session: SessionState): void {
    console.debug('promoting session')
    session.indexInfo.closed = -1
  }
}

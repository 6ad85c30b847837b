import { bareJid, sameBareJid } from '@/core/jid'
import { StanzaTooLarge } from '@/xmpp/client/frameSize'
import { afterFailure } from '@/xmpp/outbox/afterFailure'
import { type Gone, keepTexts, type KeptTexts } from '@/xmpp/outbox/keptTexts'
import {
  isParked,
  isPlaintextCandidate,
  loadOutbox,
  needsConfirmedReaders,
  nextItems,
  OUTBOX_BODY_LIMIT,
  OUTBOX_ITEM_LIMIT,
  outboxPhase,
  outboxStorage,
  resetItem,
  unpark,
  upsertItem,
  type OutboxItem,
} from '@/xmpp/outbox/outboxItems'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { browserDatabase, type RecordDatabase } from '@/xmpp/outbox/queueCopies'
import { textTurns } from '@/xmpp/outbox/textTurns'

/*
 * A text leaves when
 *   1. there is a line, the keys are open and its room is entered (`online` and `defer`),
 *   2. it is the next one of its chat, and due (textTurns.ts),
 *   3. it is sealed, and on the disk unless that fails (keptTexts.ts),
 *   4. the line is free, and right before it is written all whom it was sealed for may still read it (`mayBeWritten`).
 * What fails waits for what it lacks (afterFailure.ts). News of devices and decisions only wake what waits.
 */

const DEFER_MS = 400
const RESUME_MS = 300
const RESUME_SPREAD_MS = 1200

/**
 * To be called once, right before a text is written. Answers whether it may be: `mayStillGo` is what the sealing says
 * to that, after every wait. After a "no" the attempt must fail with `ConnectionChanged`, and the text is sealed anew.
 */
export type MarkWireAttempted = (mayStillGo: () => boolean) => Promise<boolean>

export interface OutboxHooks {
  /** The current account, if any. */
  account(): string | null | undefined
  /** Whether a text may be sent now. */
  online(): boolean
  /** One attempt. Resolves when the server has the text. */
  transmit(item: OutboxItem, markWireAttempted: MarkWireAttempted): Promise<void>
  /** Makes sure that a loaded item has its bubble. */
  ensureBubble(item: OutboxItem): void
  /** A text that seemed to wait isn't in the queue any more; `left` when the server has it. */
  onGone?(item: OutboxItem, left: boolean): void
  onRetryLater?(item: OutboxItem): void
  onTrustPending?(item: OutboxItem): void
  onFailed?(item: OutboxItem): void
  /** Calls the listener on every change of account or connectivity. */
  subscribe?(listener: () => void): () => void
  /** True while the item may not be tried yet. */
  defer?(item: OutboxItem): boolean
  now?(): number
  rand?(): number
  storage?: Storage | null
  database?: RecordDatabase | null
}

export type TextOutbox = ReturnType<typeof createTextOutbox>

let activeOutbox: TextOutbox | undefined

export const activeTextOutbox = (): TextOutbox | undefined => activeOutbox

/** The persistent queue of one account's outgoing texts. It decides when; `transmit` does the sending. */
export function createTextOutbox(hooks: OutboxHooks) {
  const now = () => hooks.now?.() ?? Date.now()
  const rand = () => hooks.rand?.() ?? Math.random()
  const storage = hooks.storage === undefined ? outboxStorage() : hooks.storage
  const database = hooks.database === undefined ? browserDatabase() : hooks.database

  /** Of the current account. */
  let texts: KeptTexts | undefined
  /**
   * The texts that are being tried. `hasNews`: somebody's devices changed, or were decided about, since it began.
   * `isWritten`: it left, and the server hasn't confirmed it yet.
   */
  const trials = new Map<string, { hasNews: boolean; isWritten: boolean }>()
  let resumeTimer: ReturnType<typeof setTimeout> | undefined
  let wasOnline = false

  const items = () => texts?.items() ?? []
  const mayHaveLeft = (item: OutboxItem) =>
    trials.has(item.id) || item.wireAttempted !== false || item.wentPlain || texts?.isDoubtful(item)

  const turns = textTurns({
    account: () => texts?.account ?? '',
    online: () => hooks.online(),
    now,
    next: () => nextItems(items()).filter(({ id }) => !trials.has(id)),
    reading: () => texts?.reading(),
    attempt,
  })

  function publish(): void {
    const online = hooks.online()
    const first = new Map(nextItems(items()).map((item) => [item.to, item]))
    const phaseOf = (item: OutboxItem) => {
      const phase = outboxPhase(item, trials.has(item.id), online)
      // Behind another one it waits for the same.
      return phase === 'waiting' && online ? (first.get(item.to)?.held?.for ?? phase) : phase
    }
    const phases = items().map((item) => [item, phaseOf(item)] as const)
    useTextOutbox.setState(
      {
        phase: Object.fromEntries(phases.map(([{ id }, phase]) => [id, phase])),
        plaintextCandidates: Object.fromEntries(
          phases.flatMap(([item, phase]) =>
            isPlaintextCandidate(item) && phase !== 'inflight' ? [[item.id, true as const]] : [],
          ),
        ),
        trustPending: Object.fromEntries(
          phases.flatMap(([{ id, to }, phase]) => (phase === 'trust' ? [[id, to]] : [])),
        ),
      },
      true,
    )
  }

  const tellGone = (gone: readonly Gone[]) => gone.forEach(({ item, left }) => hooks.onGone?.(item, left))

  /** The texts of whoever is signed in now. */
  function current(): KeptTexts | undefined {
    const account = bareJid(hooks.account())
    if (account === (texts?.account ?? '')) return texts
    texts?.close()
    texts = account ? keepTexts(account, storage, database) : undefined
    if (texts) void showNewest(texts)
    for (const item of items()) hooks.ensureBubble(item)
    publish()
    return texts
  }

  /** The database knew better than local storage what waits. */
  async function showNewest(opened: KeptTexts): Promise<void> {
    const gone = await opened.reading()
    if (!gone || texts !== opened) return
    tellGone(gone)
    for (const item of items()) hooks.ensureBubble(item)
    publish()
    if (hooks.online()) resumeTrust()
  }

  /** Asked when the line is free: whether a sealed text may be written now. */
  function mayBeWritten(item: OutboxItem, kept: KeptTexts): boolean {
    // Its readers are confirmed by now, and so are those of the older texts that were parked for just that.
    if (needsConfirmedReaders(item, kept.account))
      kept.replace(items().map((other) => (isParked(other) && other.to === item.to ? unpark(other, now()) : other)))
    if (!nextItems(items()).some(({ id }) => id === item.id)) return false
    kept.put({ ...kept.find(item.id)!, held: undefined, omemoBlocked: false, wireAttempted: true })
    return true
  }

  /** One try of a text, from sealing it until the server has it. */
  async function attempt(item: OutboxItem): Promise<void> {
    const begunWith = texts!
    /** Whoever signs out and in again has opened his texts anew. */
    const kept = () => (texts?.account === begunWith.account ? texts : begunWith)
    const isStillWanted = () => kept() === texts && texts.find(item.id) !== undefined
    const trial = { hasNews: false, isWritten: false }
    let leaveTheLine = () => {}
    trials.set(item.id, trial)
    publish()
    try {
      if (hooks.defer?.(item)) return begunWith.put({ ...item, nextAt: now() + DEFER_MS })
      await hooks.transmit(item, async (mayStillGo) => {
        await begunWith.saved()
        trial.hasNews = false
        leaveTheLine = await turns.takeTheLine() // a dead line holds it up for half a minute
        // Whoever was allowed to read meanwhile has no key to it yet.
        const isUpToDate = !trial.hasNews && mayStillGo()
        trial.isWritten = isStillWanted() && hooks.online() && isUpToDate && mayBeWritten(item, kept())
        return trial.isWritten
      })
      while (kept().reading()) await kept().reading()
      kept().noteLeft(item.id)
    } catch (error) {
      if (isStillWanted()) settleFailure(item.id, error, trial.hasNews)
    } finally {
      leaveTheLine()
      trials.delete(item.id)
      publish()
    }
  }

  function settleFailure(id: string, error: unknown, hasNews: boolean): void {
    const circumstances = { online: hooks.online(), hasNews, wasFound: texts!.wasFound(id), now: now(), rand: rand() }
    const { item, tells } = afterFailure(texts!.find(id)!, error, circumstances)
    texts!.put(item)
    if (tells) hooks[tells]?.(item)
  }

  async function flush(chat?: string): Promise<void> {
    current()
    await turns.begin(chat)
  }

  /** What waits for a decision, a reader or another tab becomes due: of all peers, or of one. */
  function resumeTrust(peer?: string): void {
    const kept = current()
    const isMeant = ({ to }: OutboxItem) => peer === undefined || bareJid(to) === bareJid(peer)
    for (const item of items().filter(isMeant)) {
      const trial = trials.get(item.id)
      if (trial) trial.hasNews = true
    }
    const resumes = (item: OutboxItem) =>
      (item.held || item.nextAt === Infinity) && !item.failed && !trials.has(item.id) && isMeant(item)
    if (!items().some(resumes)) return
    const resume = (item: OutboxItem) => (isParked(item) ? unpark(item, now()) : { ...item, nextAt: now() })
    kept?.replace(items().map((item) => (resumes(item) ? resume(item) : item)))
    publish()
    void flush()
  }

  function cancelTimers(): void {
    turns.stop()
    clearTimeout(resumeTimer)
  }

  function onChange(): void {
    const before = texts?.account
    const switched = current()?.account !== before
    const online = hooks.online()
    if (!online || !wasOnline || switched) cancelTimers()
    if (online && (!wasOnline || switched))
      resumeTimer = setTimeout(
        () => {
          resumeTrust()
          void flush()
        },
        RESUME_MS + Math.round(rand() * RESUME_SPREAD_MS),
      )
    if (online !== wasOnline && !switched) publish()
    wasOnline = online
  }

  const outbox = {
    /** Queues a text without sending it. */
    enqueue(item: OutboxItem): void {
      const kept = current()
      if (!kept) return
      kept.claim(item.id)
      const next = upsertItem(items(), { ...item, body: item.body.slice(0, OUTBOX_BODY_LIMIT) })
      const pushedOut = next.slice(0, Math.max(0, next.length - OUTBOX_ITEM_LIMIT))
      kept.replace(next.slice(pushedOut.length))
      publish()
      for (const lost of pushedOut) hooks.onFailed?.({ ...lost, failed: true })
    },
    flush,
    has: (id: string): boolean => current()?.find(id) !== undefined,
    /** The text is to leave once more: the server may have it since an earlier try. */
    leavesAgain: (id: string): boolean => texts?.find(id)?.wireAttempted === true && !trials.get(id)?.isWritten,
    /** The server took this text, lately. */
    hasLeft: (id: string): boolean => texts?.hasLeft(id) ?? false,
    retryNow(id: string): void {
      const kept = current()
      const item = kept?.find(id)
      if (!kept || !item || trials.has(id)) return
      kept.claim(id)
      kept.put(resetItem(item, now()))
      publish()
    },
    resumeTrust,
    /** The keys have opened. */
    resumeKeys(): void {
      if (items().some(({ held }) => held?.for === 'keys')) resumeTrust()
    },
    /** Another tab changed the stored queue. */
    lookElsewhere(): void {
      const gone = current()?.follow() ?? []
      publish()
      tellGone(gone)
      turns.wakeForNext()
    },
    /**
     * Hands one text that encryption held back to a sender that writes it in the clear, and calls `noteLeaving` right
     * before.
     */
    async sendWithoutOmemoOnce(
      id: string,
      sender: (item: OutboxItem, noteLeaving: () => void) => Promise<void>,
    ): Promise<void> {
      const mine = current()
      while (mine?.reading()) await mine.reading()
      await turns.over(mine?.find(id)?.to ?? '') // a text that waits for its reader is tried again and again
      const item = mine?.find(id)
      if (!mine || mine !== texts || !item || !isPlaintextCandidate(item) || trials.has(id))
        throw new Error('Сообщение уже отправляется или больше не ждёт шифрования.')
      // After a crash the user decides anew.
      const handedOver = { ...item, failed: true, held: undefined, nextAt: Infinity }
      trials.set(id, { hasNews: false, isWritten: false })
      mine.put(handedOver)
      publish()
      try {
        await sender(handedOver, () => mine.put({ ...handedOver, wentPlain: true }))
        const owner = texts?.account === mine.account ? texts : mine
        owner.noteLeft(id)
      } finally {
        trials.delete(id)
        publish()
        turns.wakeForNext()
      }
    },
    /** A reader's receipt came. What went to him without encryption and looks as if it had failed is done with. */
    noteArrived(id: string, reader: string): void {
      const item = texts?.find(id)
      if (!item?.wentPlain || trials.has(id) || !sameBareJid(item.to, reader)) return
      texts?.noteLeft(id)
      publish()
    },
    /** Replaces the words of a text that surely never went out; false for any other. */
    rewrite(id: string, body: string): boolean {
      const kept = current()
      const item = kept?.find(id)
      if (!kept || !item || mayHaveLeft(item)) return false
      if (body.length > OUTBOX_BODY_LIMIT) throw new StanzaTooLarge()
      kept.put({ ...item, body })
      publish()
      return true
    },
    /** "queued" only for a text that surely never went out. */
    drop(id: string): 'inflight' | 'queued' | 'none' {
      const kept = current()
      const item = kept?.find(id)
      if (!kept || !item) return 'none'
      const answer = mayHaveLeft(item) ? 'inflight' : 'queued'
      kept.replace(items().filter((item) => item.id !== id))
      publish()
      turns.wakeForNext() // the ones behind it needn't wait for its pause
      return answer
    },
    /** Answers how many texts were dropped. */
    dropChat(peer: string): number {
      const before = current()?.items() ?? []
      const remaining = before.filter((item) => bareJid(item.to) !== bareJid(peer))
      if (remaining.length === before.length) return 0
      texts?.replace(remaining)
      publish()
      return before.length - remaining.length
    },
    /** How many texts would go with `clear`, which also empties what other tabs wait with. */
    countInAllTabs(): number {
      const kept = current()
      const stored = kept ? loadOutbox(storage, kept.account).filter(({ id }) => !kept.hasLeft(id)) : []
      return new Set([...items(), ...stored].map(({ id }) => id)).size
    },
    /** Empties the account's queue and answers what it held. */
    clear(): readonly OutboxItem[] {
      const removed = current()?.items() ?? []
      cancelTimers()
      texts?.empty()
      publish()
      return removed
    },
    items(): OutboxItem[] {
      current()
      return [...items()]
    },
    stop(): void {
      unsubscribe?.()
      cancelTimers()
      if (activeOutbox === outbox) activeOutbox = undefined
    },
  }

  activeOutbox = outbox
  const unsubscribe = hooks.subscribe?.(onChange)
  onChange()
  return outbox
}

export const dropQueuedText = (id: string): 'inflight' | 'queued' | 'none' => activeOutbox?.drop(id) ?? 'none'
export const dropQueuedChat = (peer: string): number => activeOutbox?.dropChat(peer) ?? 0
export const clearQueuedText = (): readonly OutboxItem[] => activeOutbox?.clear() ?? []
export const flushActiveTextOutbox = (): Promise<void> => activeOutbox?.flush() ?? Promise.resolve()

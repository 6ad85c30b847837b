import { makeId } from '@/core/ids'
import { bareJid, sameBareJid } from '@/core/jid'
import { steadyNow } from '@/core/serverTime'
import { isRoomJid } from '@/core/session/contactOf'
import { KEYS_ELSEWHERE } from '@/xmpp/client/keysElsewhere'
import { StanzaTooLarge } from '@/xmpp/client/frameSize'
import { afterFailure } from '@/xmpp/outbox/afterFailure'
import { type Gone, keepTexts, type KeptTexts } from '@/xmpp/outbox/keptTexts'
import {
  AT_ONCE,
  dueAt,
  isParked,
  isPlaintextCandidate,
  isReaderAway,
  laneOf,
  loadOutbox,
  type MessageChange,
  needsConfirmedReaders,
  nextItems,
  OUTBOX_BODY_LIMIT,
  OUTBOX_ITEM_LIMIT,
  outboxPhase,
  type OutboxPhase,
  outboxStorage,
  resetItem,
  tryAt,
  upsertItem,
  withNewest,
  type OutboxItem,
} from '@/xmpp/outbox/outboxItems'
import { byMessage, NO_CHANGES, type StuckPhase, useTextOutbox, type WaitingChange } from '@/xmpp/outbox/outboxStore'
import { browserDatabase, type RecordDatabase } from '@/xmpp/outbox/queueCopies'
import { textTurns } from '@/xmpp/outbox/textTurns'

/*
 * A message is sent when
 *   1. the connection is there, the keys are loaded and its room is joined (`online` and `defer`),
 *   2. it is the next one of its chat, and due (textTurns.ts),
 *   3. it is encrypted, and stored on the disk unless that fails (keptTexts.ts),
 *   4. no other message is being written to the connection, and everybody for whom it was encrypted may still read it
 *      (`mayBeWritten`).
 * After a failure it waits for what it lacks (afterFailure.ts). Changed devices and decisions only wake what waits.
 * Deletions, edits and reactions go the same way, each behind the text that it names.
 */

const DEFER_MS = 400
const RESUME_MS = 300
const RESUME_SPREAD_MS = 1200
/** Whoever comes online can't read before his keys and the last messages are loaded. */
const SEEN_MS = 10_000
/** For about a minute the server keeps what comes for a program that was closed, and loses it when that one returns. */
const PERHAPS_LOST_MS = 120_000
/** The server may return a reaction a minute after it took it. Nobody reacts to more messages in that time. */
const REACTIONS_KEPT = 100
/** Nobody closes his program more often right after he came. Some programs return all that they don't know, for ever. */
const MOST_REPEATS = 5
const isStuck = (phase: OutboxPhase): phase is StuckPhase =>
  ['failed', 'trust', 'reader', 'disk', 'serverDisk'].includes(phase)
const IDS: Record<MessageChange['kind'], string> = { retract: 'rt', edit: 'ed', reactions: 'rx' }

function changeItem(to: string, change: MessageChange, ts: number, at = 0) {
  const state = { is: 'due', at } as const
  return { id: makeId(IDS[change.kind]), to, body: '', change, ts, state, attempts: 0, wireAttempted: false }
}

/**
 * To be called once, right before a message is written to the connection; answers whether it may be. `mayStillGo` tells
 * whether it is still encrypted for the right people. After a "no" the attempt must fail with `ConnectionChanged`, and
 * the message is encrypted again.
 */
export type MarkWireAttempted = (mayStillGo: () => boolean) => Promise<boolean>

/** Answered by `appTextOutbox.ts`, and by tests. */
export interface OutboxHooks {
  /** The current account, if any. */
  account(): string | null | undefined
  /** Whether a message may be sent now. */
  online(): boolean
  /** One attempt to send. Resolves when the server has the message. */
  transmit(item: OutboxItem, markWireAttempted: MarkWireAttempted): Promise<void>
  /** Makes sure that a loaded item shows in its chat. */
  ensureBubble(item: OutboxItem): void
  /** A message is no longer in the stored queue; `left` when the server has it. */
  onGone?(item: OutboxItem, left: boolean): void
  onRetryLater?(item: OutboxItem): void
  onTrustPending?(item: OutboxItem): void
  onFailed?(item: OutboxItem): void
  /** Calls the listener on every change of account or connectivity. */
  subscribe?(listener: () => void): () => void
  /** Whether somebody has no program open now. */
  isAway?(peer: string): boolean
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

/** The queue of the signed-in account. */
export function requireOutbox(): TextOutbox {
  if (!activeOutbox?.account()) throw new Error('Not connected')
  return activeOutbox
}

/** The persistent queue of one account's outgoing messages. It decides when; `transmit` does the sending. */
export function createTextOutbox(hooks: OutboxHooks) {
  const now = () => hooks.now?.() ?? steadyNow()
  const rand = () => hooks.rand?.() ?? Math.random()
  const storage = hooks.storage === undefined ? outboxStorage() : hooks.storage
  const database = hooks.database === undefined ? browserDatabase() : hooks.database

  /** Of the current account. */
  let texts: KeptTexts | undefined
  /**
   * Attempts under way, by message id. `hasNews`: somebody's devices changed or were decided about since it began.
   * `isWritten`: the message was written, and the server hasn't confirmed it yet; unencrypted, it may be at any moment.
   */
  const underway = new Map<string, { hasNews: boolean; isWritten: boolean }>()
  /** Set while the stored queue is read once more: nothing may overtake what another tab left there. */
  let handover: Promise<void> | undefined
  /** The last reactions that were sent, each message's newest. */
  const reacted = new Map<string, { item: OutboxItem; at: number; repeats: number; wasAway?: boolean }>()
  /** By id: how many times reactions were sent before. */
  const repeated = new Map<string, number>()
  let resumeTimer: ReturnType<typeof setTimeout> | undefined
  let wasOnline = false

  const items = () => texts?.items() ?? []
  const mayHaveLeft = (item: OutboxItem) =>
    underway.get(item.id)?.isWritten || item.wireAttempted !== false || item.wentPlain || texts?.isDoubtful(item)

  const turns = textTurns({
    account: () => texts?.account ?? '',
    online: () => hooks.online(),
    now,
    next: () => nextItems(items()).filter(({ id }) => !underway.has(id)),
    reading: () => handover ?? texts?.reading(),
    attempt,
  })

  function publish(): void {
    const online = hooks.online()
    const first = new Map(nextItems(items()).map((item) => [laneOf(item), item]))
    const phaseOf = (item: OutboxItem) => {
      const phase = outboxPhase(item, underway.has(item.id), online)
      // It waits for the same as the one before it in its chat.
      return phase === 'waiting' && online ? (first.get(laneOf(item))?.state.for ?? phase) : phase
    }
    const all = items().map((item) => [item, phaseOf(item)] as const)
    const phases = all.filter(([{ change }]) => !change)
    const changes = all.flatMap(([{ id, change, error }, phase]): [string, WaitingChange][] =>
      !change || change.kind === 'reactions' ? [] : [[change.targetId, { id, change, phase, error }]],
    )
    useTextOutbox.setState(
      {
        stuck: Object.fromEntries(
          all.flatMap(([{ to, change }, phase]) =>
            isStuck(phase) && (change?.kind !== 'reactions' || isRoomJid(to)) ? [[to, phase]] : [],
          ),
        ),
        changes: changes.length > 0 ? byMessage(changes) : NO_CHANGES,
        phase: byMessage(phases.map(([{ id }, phase]) => [id, phase])),
        plaintextCandidates: byMessage(
          phases.flatMap(([item, phase]) =>
            isPlaintextCandidate(item) && phase !== 'inflight' ? [[item.id, true as const]] : [],
          ),
        ),
        trustPending: byMessage(
          all.flatMap(([{ id, to, change }, phase]) => (phase === 'trust' ? [[change?.targetId ?? id, to]] : [])),
        ),
      },
      true,
    )
  }

  const tellGone = (gone: readonly Gone[]) => gone.forEach(({ item, left }) => hooks.onGone?.(item, left))

  /** The queue of the account that is signed in now. */
  function current(): KeptTexts | undefined {
    const account = bareJid(hooks.account())
    if (account === (texts?.account ?? '')) return texts
    texts?.close()
    texts = account ? keepTexts(account, storage, database) : undefined
    reacted.clear()
    if (texts) void showNewest(texts)
    for (const item of items()) hooks.ensureBubble(item)
    publish()
    return texts
  }

  /** Takes over what the database knows better than local storage. */
  async function showNewest(opened: KeptTexts): Promise<void> {
    const gone = await opened.reading()
    if (!gone || texts !== opened) return
    tellGone(gone)
    for (const item of items()) hooks.ensureBubble(item)
    publish()
    if (hooks.online()) wakeWaiting()
  }

  /** Reads the stored queue as a start does. */
  async function loadAnew(): Promise<void> {
    await texts?.saved()
    const before = texts
    before?.close()
    texts = undefined
    const anew = current()
    if (before?.account === anew?.account) anew?.replace(before!.withUnkept(anew.items()))
    await anew?.reading()
  }

  /** The last check before an encrypted message is written to the connection. */
  function mayBeWritten(item: OutboxItem, kept: KeptTexts): boolean {
    // Its readers are confirmed now, so older messages that waited for just that come first.
    if (needsConfirmedReaders(item, kept.account))
      kept.replace(items().map((other) => (isParked(other) && other.to === item.to ? tryAt(other, now()) : other)))
    if (!nextItems(items()).some(({ id }) => id === item.id)) return false
    kept.put({ ...kept.find(item.id)!, state: AT_ONCE, omemoBlocked: false, wireAttempted: true })
    return true
  }

  /** Together: hundreds of deletions, each tried by itself, would keep a phone busy until their group is there. */
  function putOff(kept: KeptTexts): void {
    const isDue = (item: OutboxItem) => dueAt(item) <= now() && hooks.defer?.(item)
    const later = now() + DEFER_MS
    kept.replace(kept.items().map((item) => (isDue(item) ? tryAt(item, later) : item)))
  }

  /** One attempt to send a message, from its encryption until the server has it. */
  async function attempt(item: OutboxItem): Promise<void> {
    const begunWith = texts!
    /** The account's current queue: it was loaded again if the user signed out and in. */
    const kept = () => (texts?.account === begunWith.account ? texts : begunWith)
    const isStillWanted = () => kept() === texts && texts.find(item.id) !== undefined
    const running = { hasNews: false, isWritten: false }
    let leaveTheLine = () => {}
    underway.set(item.id, running)
    publish()
    try {
      if (hooks.defer?.(item)) return putOff(begunWith)
      await hooks.transmit(item, async (mayStillGo) => {
        await begunWith.saved()
        running.hasNews = false
        leaveTheLine = await turns.takeTheLine() // a dead connection blocks it for half a minute
        // People who were allowed meanwhile have no key to the encrypted message, and another tab may have changed it.
        const isUpToDate = !running.hasNews && mayStillGo() && kept().find(item.id)?.body === item.body
        running.isWritten = isStillWanted() && hooks.online() && isUpToDate && mayBeWritten(item, kept())
        return running.isWritten
      })
      while (kept().reading()) await kept().reading()
      kept().noteLeft(item.id)
      if (item.change?.kind === 'reactions') noteReacted(item)
    } catch (error) {
      if (isStillWanted()) settleFailure(item.id, error, running.hasNews)
    } finally {
      leaveTheLine()
      underway.delete(item.id)
      publish()
    }
  }

  function noteReacted(item: OutboxItem): void {
    const repeats = repeated.get(item.id) ?? 0
    repeated.delete(item.id)
    reacted.delete(laneOf(item)) // so that it becomes the last
    if (repeats < MOST_REPEATS)
      reacted.set(laneOf(item), { item, at: now(), repeats, wasAway: hooks.isAway?.(item.to) })
    if (reacted.size > REACTIONS_KEPT) reacted.delete(reacted.keys().next().value!)
  }

  /** Sends reactions that left, and may not have arrived, once more. `last`: and never again. */
  function reactAgain(isLost: (item: OutboxItem, at: number, wasAway?: boolean) => boolean, last = false): void {
    for (const { item, at, repeats, wasAway } of reacted.values()) {
      if (!isLost(item, at, wasAway)) continue
      reacted.delete(laneOf(item))
      const isReplaced = items().some((other) => laneOf(other) === laneOf(item))
      if (item.change?.kind !== 'reactions' || isReplaced) continue
      const { emojis } = item.change // the first try may have arrived: it isn't taken back if this one fails
      const id = outbox.change(item.to, { ...item.change, before: emojis, isKept: true }, item.ts, SEEN_MS)
      repeated.set(id, last ? MOST_REPEATS : repeats + 1)
    }
  }

  function settleFailure(id: string, error: unknown, hasNews: boolean): void {
    const circumstances = {
      online: hooks.online(),
      hasNews,
      isElsewhere: texts!.isElsewhere(id),
      now: now(),
      rand: rand(),
    }
    const { item, tells } = afterFailure(texts!.find(id)!, error, circumstances)
    texts!.put(item)
    if (tells) hooks[tells]?.(item)
  }

  /** In one step: each writes the whole queue, and draws the chat anew. */
  function queueChanges(added: readonly (OutboxItem & { change: MessageChange })[]): void {
    current()?.replace(added.reduce(withNewest, items()))
    publish()
    void flush()
  }

  async function flush(chat?: string): Promise<void> {
    current()
    await turns.begin(chat)
  }

  /** Wakes messages that wait for a decision, a reader or another tab: all, or those to one peer. */
  const wakeWaiting = (peer?: string) =>
    resume((item) => !isReaderAway(item.state) && (peer === undefined || sameBareJid(item.to, peer)))

  function resume(isMeant: (item: OutboxItem) => boolean, pause = 0): void {
    const kept = current()
    for (const item of items().filter(isMeant)) {
      const running = underway.get(item.id)
      if (running) running.hasNews = true
    }
    const isWaiting = ({ state }: OutboxItem) => state.for ?? (state.is === 'due' && state.at === Infinity)
    const resumes = (item: OutboxItem) => isWaiting(item) && !underway.has(item.id) && isMeant(item)
    if (!items().some(resumes)) return
    const due = now() + pause
    kept?.replace(items().map((item) => (resumes(item) ? tryAt(item, due) : item)))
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
          wakeWaiting()
          void flush()
        },
        RESUME_MS + Math.round(rand() * RESUME_SPREAD_MS),
      )
    if (online !== wasOnline && !switched) publish()
    wasOnline = online
  }

  const outbox = {
    account: (): string | undefined => current()?.account,
    /** Queues a message without sending it. */
    enqueue(item: OutboxItem): void {
      const kept = current()
      if (!kept) return
      const next = upsertItem(items(), { ...item, body: item.body.slice(0, OUTBOX_BODY_LIMIT) })
      const queued = next.filter(({ change }) => !change)
      const pushedOut = new Set(queued.slice(0, Math.max(0, queued.length - OUTBOX_ITEM_LIMIT)))
      kept.replace(next.filter((item) => !pushedOut.has(item)))
      publish()
      for (const lost of pushedOut) hooks.onFailed?.(lost)
    },
    /** Sends a deletion, an edit or reactions, now or with a later connection. Answers its id. */
    change(to: string, change: MessageChange, ts: number, pause = 0): string {
      const item = changeItem(to, change, ts, pause && now() + pause)
      queueChanges([item])
      return item.id
    },
    /** Deletes messages of one chat for everybody, however many, now or with a later connection. */
    retract(to: string, targetIds: readonly string[], ts: number): void {
      queueChanges(targetIds.map((targetId) => changeItem(to, { kind: 'retract', targetId }, ts)))
    },
    flush,
    has: (id: string): boolean => current()?.find(id) !== undefined,
    /** Whether the message will be sent again, although the server may have it from an earlier attempt. */
    leavesAgain: (id: string): boolean => texts?.find(id)?.wireAttempted === true && !underway.get(id)?.isWritten,
    /** Whether the server accepted this message lately. */
    hasLeft: (id: string): boolean => texts?.hasLeft(id) ?? false,
    retryNow(id: string): void {
      const kept = current()
      const item = kept?.find(id)
      if (!kept || !item || underway.has(id)) return
      kept.put(resetItem(item))
      publish()
    },
    wakeWaiting,
    /** Somebody came online: what was returned while he was away goes again. */
    noteSeen(peer: string): void {
      resume(({ to, change }) => change?.kind === 'reactions' && sameBareJid(to, peer), SEEN_MS)
      const isLate = (at: number) => now() - at < PERHAPS_LOST_MS
      // Earlier versions don't look for reactions in the archive.
      reactAgain(({ to }, at, wasAway) => sameBareJid(to, peer) && (wasAway || isLate(at)), true)
    },
    /** The server returned a stanza that it had taken: the reader's device never came back for it. */
    noteReturned: (returned: string): void => reactAgain(({ id }) => id === returned),
    /** The keys are loaded: wakes messages that wait for them. */
    resumeKeys(): void {
      if (items().some(({ state }) => state.for === 'keys')) wakeWaiting()
    },
    /** This tab sends for the others from now on: takes in what they left, and tries all of it. */
    async takeOver(): Promise<void> {
      handover ??= loadAnew().finally(() => (handover = undefined))
      await handover
      // The other tab is closed, as these texts asked for.
      const failedForIt = ({ state, error }: OutboxItem) => state.is === 'failed' && error === KEYS_ELSEWHERE
      if (items().some(failedForIt))
        current()?.replace(items().map((item) => (failedForIt(item) ? resetItem(item) : item)))
      wakeWaiting()
      await flush()
    },
    /** Another tab changed the stored queue: follows it. What was written there leaves from the tab with the keys. */
    lookElsewhere(written: readonly OutboxItem[] = []): void {
      const { changed = [], gone = [] } = current()?.follow(written) ?? {}
      for (const item of changed) hooks.ensureBubble(item)
      publish()
      tellGone(gone)
      turns.wakeForNext()
    },
    /**
     * Passes one message that couldn't be encrypted to `sender`, which sends it unencrypted and calls `noteLeaving`
     * right before.
     */
    async sendWithoutOmemoOnce(
      id: string,
      sender: (item: OutboxItem, noteLeaving: () => void) => Promise<void>,
    ): Promise<void> {
      const mine = current()
      while (mine?.reading()) await mine.reading()
      await turns.over(mine?.find(id)?.to ?? '') // a message that waits for its reader is tried again and again
      const item = mine?.find(id)
      if (!mine || mine !== texts || !item || !isPlaintextCandidate(item) || underway.has(id))
        throw new Error('Сообщение уже отправляется или больше не ждёт шифрования.')
      // Stored as failed: after a crash the user decides again.
      const handedOver = { ...item, state: { is: 'failed' } } as const
      underway.set(id, { hasNews: false, isWritten: true })
      mine.put(handedOver)
      publish()
      try {
        await sender(handedOver, () => mine.put({ ...handedOver, wentPlain: true }))
        const owner = texts?.account === mine.account ? texts : mine
        owner.noteLeft(id)
      } finally {
        underway.delete(id)
        publish()
        turns.wakeForNext()
      }
    },
    /** A receipt came: a message that was sent unencrypted, and looks as if it had failed, did arrive. */
    noteArrived(id: string, reader: string): void {
      const item = texts?.find(id)
      if (!item?.wentPlain || underway.has(id) || !sameBareJid(item.to, reader)) return
      texts?.noteLeft(id)
      publish()
    },
    /** Replaces the text of a message that surely was never sent; false for any other. */
    rewrite(id: string, body: string): boolean {
      const kept = current()
      const item = kept?.find(id)
      if (!kept || !item || mayHaveLeft(item)) return false
      if (body.length > OUTBOX_BODY_LIMIT) throw new StanzaTooLarge()
      // One that was made while the text was being tried would leave after it.
      const isOlderEdit = ({ change }: OutboxItem) => change?.kind === 'edit' && change.targetId === id
      kept.replace(upsertItem(items(), { ...item, body }).filter((other) => !isOlderEdit(other)))
      publish()
      return true
    },
    /** Removes a message. "queued" only for one that surely was never sent. */
    drop(id: string): 'inflight' | 'queued' | 'none' {
      const kept = current()
      const item = kept?.find(id)
      if (!kept || !item) return 'none'
      const answer = mayHaveLeft(item) ? 'inflight' : 'queued'
      const isMoot = ({ change }: OutboxItem) => answer === 'queued' && change?.targetId === id
      kept.replace(items().filter((item) => item.id !== id && !isMoot(item)))
      publish()
      turns.wakeForNext() // the next ones needn't wait for its pause
      return answer
    },
    /**
     * Answers how many messages were dropped. Whoever deletes a chat wants its deletions all the more: the other one
     * still has those texts. `isLeft`: nothing leaves for a group that one isn't in.
     */
    dropChat(peer: string, isLeft = false): number {
      const before = current()?.items() ?? []
      const stays = ({ to, change }: OutboxItem) => !sameBareJid(to, peer) || (change?.kind === 'retract' && !isLeft)
      const remaining = before.filter(stays)
      if (remaining.length === before.length) return 0
      texts?.replace(remaining)
      publish()
      return before.length - remaining.length
    },
    /** What `clear` would remove, also from other tabs. */
    ofAllTabs(): OutboxItem[] {
      const kept = current()
      const stored = kept ? loadOutbox(storage, kept.account).items.filter(({ id }) => !kept.hasLeft(id)) : []
      return [...new Map([...items(), ...stored].map((item) => [item.id, item])).values()]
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
export const dropQueuedChat = (peer: string, isLeft: boolean): number => activeOutbox?.dropChat(peer, isLeft) ?? 0
export const clearQueuedText = (): readonly OutboxItem[] => activeOutbox?.clear() ?? []
export const flushActiveTextOutbox = (): Promise<void> => activeOutbox?.flush() ?? Promise.resolve()

import { bareJid } from '@/core/jid'
import { taskQueue } from '@/core/taskQueue'
import {
  ConnectionChanged,
  DeliveryRefused,
  DeliveryUnconfirmed,
  KeysElsewhere,
  KeysNotSaved,
  MemberUnconfirmed,
  NoReadersYet,
  ServerFull,
  TextOmemoTrustRequired,
  TextOmemoUnavailable,
} from '@/xmpp/outbox/outboxErrors'
import {
  isPlaintextCandidate,
  loadOutbox,
  mergeChanges,
  nextItems,
  noteFailure,
  noteWait,
  OUTBOX_BODY_LIMIT,
  OUTBOX_ITEM_LIMIT,
  outboxPhase,
  outboxStorage,
  resetItem,
  resumeBefore,
  upsertItem,
  type OutboxItem,
} from '@/xmpp/outbox/outboxItems'
import { StanzaTooLarge } from '@/xmpp/client/frameSize'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { browserDatabase, openQueueCopies, type QueueCopies, type RecordDatabase } from '@/xmpp/outbox/queueCopies'

const DEFER_MS = 400
const RESUME_MS = 300
const RESUME_SPREAD_MS = 1200

export interface OutboxHooks {
  /** The current account, if any. */
  account(): string | null | undefined
  /** Whether a text may be sent now. */
  online(): boolean
  /** One attempt. Calls `markWireAttempted` right before it writes, and gives up when that answers false. */
  transmit(item: OutboxItem, markWireAttempted: () => Promise<boolean>): Promise<void>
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

/** One attempt that runs. */
interface Trial {
  /** Somebody's devices changed, or were decided about, since it began: it may be what the text waits for. */
  hasNews: boolean
}

export type TextOutbox = ReturnType<typeof createTextOutbox>

let activeOutbox: TextOutbox | undefined

export const activeTextOutbox = (): TextOutbox | undefined => activeOutbox

/** The text left, so that another try is a second copy. */
const wasWritten = (error: unknown) => error instanceof DeliveryUnconfirmed || error instanceof DeliveryRefused

/** What a text that failed through no fault of its own waits for. */
function awaitedAfter(error: unknown): OutboxItem['waitsFor'] {
  if (error instanceof NoReadersYet) return 'reader'
  if (error instanceof MemberUnconfirmed) return 'trust'
  if (error instanceof ServerFull) return 'serverDisk'
  return error instanceof KeysNotSaved ? 'disk' : undefined
}

/** The persistent queue of one account's outgoing texts. It decides when; `transmit` does the sending. */
export function createTextOutbox(hooks: OutboxHooks) {
  const now = () => hooks.now?.() ?? Date.now()
  const rand = () => hooks.rand?.() ?? Math.random()
  const storage = hooks.storage === undefined ? outboxStorage() : hooks.storage
  const database = hooks.database === undefined ? browserDatabase() : hooks.database

  let account = ''
  let items: OutboxItem[] = []
  let inflight = new Map<string, Trial>()
  /** What was found in the stored queue: another tab may be sending it. */
  let found = new Set<string>()
  /** What has let older texts go first. Once is enough: some need no confirmation, and those before them still do. */
  const gaveWay = new Set<string>()
  let copies: QueueCopies | undefined
  /** While the database is being read, nothing leaves: its copy may know better what still waits. */
  let reading: Promise<void> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let resumeTimer: ReturnType<typeof setTimeout> | undefined
  /** By account and chat: a chat's texts go one after the other, and no chat waits for another. */
  const loops = new Map<string, Promise<void>>()
  /** Only the waiting for other servers goes side by side: a text that costs the connection takes no other along. */
  const onTheLine = taskQueue()
  let wasOnline = false

  const loopKey = (chat: string) => `${account} ${chat}`
  const find = (id: string) => items.find((item) => item.id === id)
  const mayHaveLeft = (item: OutboxItem) =>
    inflight.has(item.id) || item.wireAttempted !== false || (reading && copies?.first.includes(item))

  function publish(): void {
    const online = hooks.online()
    const first = new Map(nextItems(items).map((item) => [item.to, item]))
    const unconfirmed = [...first.values()].filter(({ waitsFor }) => waitsFor === 'trust' && online)
    const phaseOf = (item: OutboxItem) => {
      const phase = outboxPhase(item, inflight.has(item.id), online)
      // Behind another one it waits for the same.
      return phase === 'waiting' && online ? (first.get(item.to)?.waitsFor ?? phase) : phase
    }
    useTextOutbox.setState(
      {
        phase: Object.fromEntries(items.map((item) => [item.id, phaseOf(item)])),
        plaintextCandidates: Object.fromEntries(
          items
            .filter((item) => isPlaintextCandidate(item) && phaseOf(item) !== 'inflight')
            .map(({ id }) => [id, true]),
        ),
        trustPending: Object.fromEntries(
          items.filter((item) => phaseOf(item) === 'trust').map(({ id, to }) => [id, to]),
        ),
        unconfirmed: Object.fromEntries(
          unconfirmed.map(({ to, member = '', error = '' }) => [to, { member, reason: error }]),
        ),
      },
      true,
    )
  }

  function store(next: OutboxItem[]): void {
    items = next
    copies?.save(items)
    publish()
  }

  function syncAccount(): void {
    const current = bareJid(hooks.account())
    if (current === account) return
    account = current
    copies = account ? openQueueCopies(account, storage, database) : undefined
    items = copies?.first ?? []
    found = new Set(items.map(({ id }) => id))
    inflight = new Map()
    reading = copies?.newest && takeNewest(copies, copies.newest)
    for (const item of items) hooks.ensureBubble(item)
    publish()
  }

  /** What both copies say replaces what local storage held. What the user did in the meantime stays done. */
  async function takeNewest(from: QueueCopies, answer: Promise<readonly OutboxItem[] | undefined>): Promise<void> {
    const stored = await answer
    if (copies !== from || !reading) return
    reading = undefined
    if (!stored) return
    const before = items
    for (const { id } of stored) if (!find(id)) found.add(id)
    store(mergeChanges(stored, from.first, items))
    for (const item of before) if (!find(item.id)) hooks.onGone?.(item, from.hasLeft(item.id))
    for (const item of items) hooks.ensureBubble(item)
    if (hooks.online()) resumeTrust()
  }

  /** Another tab changed the stored queue. */
  function lookElsewhere(): void {
    syncAccount()
    if (!copies || reading) return
    const before = items
    items = copies.follow(items)
    publish()
    for (const item of before) if (!find(item.id)) hooks.onGone?.(item, item.wireAttempted === true)
  }

  function cancelTimers(): void {
    clearTimeout(timer)
    clearTimeout(resumeTimer)
  }

  function schedule(): void {
    clearTimeout(timer)
    if (!hooks.online()) return
    const waiting = nextItems(items).filter(({ to }) => !loops.has(loopKey(to)))
    const next = Math.min(...waiting.map((item) => item.nextAt))
    if (Number.isFinite(next)) timer = setTimeout(() => void flush(), Math.max(0, next - now()))
  }

  /** What becomes of an item whose attempt failed; the hooks tell its bubble. */
  function settleFailure(id: string, error: unknown, { hasNews }: Trial): void {
    const current = find(id)
    if (!current) return
    const message = error instanceof Error ? error.message : String(error)
    const needsTrust = error instanceof TextOmemoTrustRequired
    const item: OutboxItem = {
      ...current,
      omemoBlocked: error instanceof TextOmemoUnavailable,
      awaitingTrust: needsTrust,
      waitsFor: awaitedAfter(error),
      member: error instanceof MemberUnconfirmed ? error.member : undefined,
    }
    if (error instanceof KeysElsewhere && found.has(id)) {
      items = upsertItem(items, { ...current, nextAt: Infinity }) // the tab that has the keys sends it
    } else if (needsTrust && hasNews) {
      items = upsertItem(items, { ...item, awaitingTrust: false, nextAt: now() })
    } else if (needsTrust) {
      const parked = { ...item, error: message }
      items = upsertItem(items, parked)
      hooks.onTrustPending?.(parked)
    } else if (error instanceof ConnectionChanged || (!hooks.online() && !wasWritten(error))) {
      const { waitsFor, member } = current // it waits for the same as before
      items = upsertItem(items, { ...item, waitsFor, member, nextAt: now(), error: message })
    } else if (item.waitsFor) {
      const waiting = noteWait(item, message, now(), rand())
      items = upsertItem(items, hasNews ? { ...waiting, nextAt: now() } : waiting)
      hooks.onRetryLater?.(waiting)
    } else {
      const noted =
        error instanceof DeliveryRefused || error instanceof KeysElsewhere
          ? { ...item, error: message, failed: true, nextAt: Infinity }
          : noteFailure(item, message, now(), rand())
      // Due at once, or the next text would overtake this one.
      const next = error instanceof DeliveryUnconfirmed && !noted.failed ? { ...noted, nextAt: now() } : noted
      items = upsertItem(items, next)
      if (next.failed) hooks.onFailed?.(next)
      else hooks.onRetryLater?.(next)
    }
  }

  /** A text of an earlier account went out: take it from that account's stored queue. */
  async function removeStored(owner: string, id: string): Promise<void> {
    const stored = openQueueCopies(owner, storage, database)
    const waiting = (await stored.newest) ?? stored.first
    stored.noteLeft(id)
    stored.save(waiting.filter((item) => item.id !== id))
  }

  function removeSent(id: string): void {
    copies?.noteLeft(id)
    items = items.filter((item) => item.id !== id)
  }

  /** Settles when the text may be written; `leave` lets the next one. */
  const takeTheLine = () =>
    new Promise<() => void>((enter) => void onTheLine(() => new Promise<void>((leave) => enter(leave))))

  async function attempt(item: OutboxItem): Promise<void> {
    const owner = account
    const trial: Trial = { hasNews: false }
    let leaveTheLine = () => {}
    const stale = () => account !== owner || !find(item.id)
    inflight.set(item.id, trial)
    publish()
    try {
      if (hooks.defer?.(item)) {
        items = upsertItem(items, { ...item, nextAt: now() + DEFER_MS })
        return
      }
      await hooks.transmit(item, async () => {
        await copies?.kept()
        trial.hasNews = false
        leaveTheLine = await takeTheLine()
        // A dead line holds it up for half a minute. Sealed before, it would go to whom the user refused meanwhile.
        if (stale() || !hooks.online() || trial.hasNews) return false
        // Older texts that were parked for a confirmation have it too, though the news of it may be on its way.
        if (!gaveWay.has(item.id)) items = resumeBefore(items, item)
        if (!nextItems(items).some(({ id }) => id === item.id)) {
          gaveWay.add(item.id)
          return false
        }
        const blocked = { awaitingTrust: false, omemoBlocked: false, waitsFor: undefined }
        items = upsertItem(items, { ...find(item.id)!, ...blocked, wireAttempted: true })
        copies?.save(items)
        return true
      })
      if (account === owner) removeSent(item.id)
      else await removeStored(owner, item.id)
    } catch (error) {
      if (!stale()) settleFailure(item.id, error, trial)
    } finally {
      leaveTheLine()
      if (account === owner) {
        inflight.delete(item.id)
        copies?.save(items)
        publish()
      }
    }
  }

  const dueItems = () => nextItems(items).filter((item) => item.nextAt <= now() && !inflight.has(item.id))

  async function run(chat: string, key: string): Promise<void> {
    const owner = account
    try {
      for (;;) {
        while (reading) await reading
        const item = account === owner ? dueItems().find(({ to }) => to === chat) : undefined
        if (!item || !hooks.online()) return
        await attempt(item)
      }
    } finally {
      loops.delete(key) // in the same step as the last look: what is queued from now on begins another loop
      schedule()
    }
  }

  /** Tries what is due. Settles once nothing more is: in that chat, or in all of them. */
  async function flush(chat?: string): Promise<void> {
    syncAccount()
    while (reading) await reading
    for (const { to } of hooks.online() ? dueItems() : []) {
      const key = loopKey(to)
      // It begins after it is noted, or whatever it touches could begin a second one.
      if (!loops.has(key))
        loops.set(
          key,
          Promise.resolve().then(() => run(to, key)),
        )
    }
    schedule()
    await (chat === undefined ? Promise.all(loops.values()) : loops.get(loopKey(chat)))
  }

  /** Items that wait for a decision or a reader, of all peers or one, become due. So does what another tab was to send. */
  function resumeTrust(peer?: string): void {
    syncAccount()
    const isMeant = ({ to }: OutboxItem) => peer === undefined || bareJid(to) === bareJid(peer)
    for (const item of items.filter(isMeant)) {
      const trial = inflight.get(item.id)
      if (trial) trial.hasNews = true
    }
    const resumes = (item: OutboxItem) =>
      (item.awaitingTrust || item.waitsFor || item.nextAt === Infinity) &&
      !item.failed &&
      !inflight.has(item.id) &&
      isMeant(item)
    if (!items.some(resumes)) return
    store(items.map((item) => (resumes(item) ? { ...item, awaitingTrust: false, nextAt: now() } : item)))
    void flush()
  }

  function onChange(): void {
    const before = account
    syncAccount()
    const switched = account !== before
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
      syncAccount()
      if (!account) return
      found.delete(item.id)
      const next = upsertItem(items, { ...item, body: item.body.slice(0, OUTBOX_BODY_LIMIT) })
      const pushedOut = next.slice(0, Math.max(0, next.length - OUTBOX_ITEM_LIMIT))
      store(next.slice(pushedOut.length))
      for (const lost of pushedOut) hooks.onFailed?.({ ...lost, failed: true })
    },
    flush,
    has(id: string): boolean {
      syncAccount()
      return find(id) !== undefined
    },
    /** The server took this text, lately. */
    hasLeft: (id: string): boolean => copies?.hasLeft(id) ?? false,
    retryNow(id: string): void {
      syncAccount()
      const item = find(id)
      if (!item || inflight.has(id)) return
      found.delete(id)
      store(upsertItem(items, resetItem(item, now())))
    },
    resumeTrust,
    lookElsewhere,
    /** Hands one text that encryption held back to a sender that writes it in the clear. */
    async sendWithoutOmemoOnce(id: string, sender: (item: OutboxItem) => Promise<void>): Promise<void> {
      syncAccount()
      while (reading) await reading
      await loops.get(loopKey(find(id)?.to ?? '')) // a text that waits for its reader is tried again and again
      const owner = account
      const item = find(id)
      if (!owner || !item || !isPlaintextCandidate(item) || inflight.has(id))
        throw new Error('Сообщение уже отправляется или больше не ждёт шифрования.')
      const held = { ...item, failed: true, awaitingTrust: false, waitsFor: undefined, nextAt: Infinity }
      inflight.set(id, { hasNews: false })
      store(upsertItem(items, held))
      try {
        await sender(held)
        if (account === owner) removeSent(id)
        else await removeStored(owner, id)
      } finally {
        if (account === owner) {
          inflight.delete(id)
          copies?.save(items)
          publish()
          schedule()
        }
      }
    },
    /** Replaces the words of a text that surely never went out; false for any other. */
    rewrite(id: string, body: string): boolean {
      syncAccount()
      const item = find(id)
      if (!item || mayHaveLeft(item)) return false
      if (body.length > OUTBOX_BODY_LIMIT) throw new StanzaTooLarge()
      store(upsertItem(items, { ...item, body }))
      return true
    },
    /** "queued" only for a text that surely never went out. */
    drop(id: string): 'inflight' | 'queued' | 'none' {
      syncAccount()
      const item = find(id)
      if (!item) return 'none'
      const answer = mayHaveLeft(item) ? 'inflight' : 'queued'
      store(items.filter((item) => item.id !== id))
      return answer
    },
    /** Answers how many texts were dropped. */
    dropChat(peer: string): number {
      syncAccount()
      const kept = items.filter((item) => bareJid(item.to) !== bareJid(peer))
      const dropped = items.length - kept.length
      if (dropped > 0) store(kept)
      return dropped
    },
    /** How many texts would go with `clear`, which also empties what other tabs wait with. */
    countInAllTabs(): number {
      syncAccount()
      const stored = loadOutbox(storage, account).filter(({ id }) => !copies?.hasLeft(id))
      return new Set([...items, ...stored].map(({ id }) => id)).size
    },
    /** Empties the account's queue and answers what it held. */
    clear(): OutboxItem[] {
      syncAccount()
      const removed = items
      cancelTimers()
      reading = undefined
      items = []
      copies?.empty()
      publish()
      return removed
    },
    items(): OutboxItem[] {
      syncAccount()
      return [...items]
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
export const clearQueuedText = (): OutboxItem[] => activeOutbox?.clear() ?? []
export const flushActiveTextOutbox = (): Promise<void> => activeOutbox?.flush() ?? Promise.resolve()

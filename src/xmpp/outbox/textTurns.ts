import { taskQueue } from '@/core/taskQueue'
import { dueAt, laneOf, type OutboxItem } from '@/xmpp/outbox/outboxItems'

interface TurnHooks {
  /** The account of the current queue. */
  account(): string
  online(): boolean
  now(): number
  /** The next message of each chat, oldest first. */
  next(): readonly OutboxItem[]
  /** Set while the stored queue is being read: nothing is sent until that settles. */
  reading(): Promise<unknown> | undefined
  /** One attempt to send. Afterwards the message is gone, or waits for something. */
  attempt(item: OutboxItem): Promise<void>
}

/**
 * Whoever deletes thousands of messages encrypts few of them ahead: a text would wait behind all, and after a broken line
 * the others can't read what skips more than 2,000 keys.
 */
const CHANGES_AT_ONCE = 8

/**
 * Decides which message is sent next. A chat's messages go one after the other, each once it is due, and no chat waits
 * for another: only writing to the connection is done for one message at a time.
 */
export function textTurns(hooks: TurnHooks) {
  /** Chats whose messages are being sent, by account and chat; changes by message. */
  const served = new Map<string, Promise<void>>()
  /** Those of them that are changes. */
  const servedChanges = new Set<string>()
  /** One at a time, so that a message that makes the server close the connection takes no other along. */
  const onTheLine = taskQueue()
  let timer: ReturnType<typeof setTimeout> | undefined

  const keyOf = (chat: string) => `${hooks.account()} ${chat}`
  const due = () => hooks.next().filter((item) => dueAt(item) <= hooks.now())
  const mayBegin = (item: OutboxItem) =>
    !served.has(keyOf(laneOf(item))) && (!item.change || servedChanges.size < CHANGES_AT_ONCE)

  async function serve(lane: string, key: string): Promise<void> {
    const owner = hooks.account()
    try {
      for (;;) {
        while (hooks.reading()) await hooks.reading()
        const item = hooks.account() === owner ? due().find((next) => laneOf(next) === lane) : undefined
        if (!item || !hooks.online()) return
        await hooks.attempt(item)
      }
    } finally {
      servedChanges.delete(key)
      served.delete(key) // in the same step as the last look: messages queued from now on start a new loop
      wakeForNext()
    }
  }

  function wakeForNext(): void {
    clearTimeout(timer)
    if (!hooks.online()) return
    const waiting = hooks.next().filter(mayBegin)
    const next = Math.min(...waiting.map(dueAt))
    if (Number.isFinite(next)) timer = setTimeout(() => void begin(), Math.max(0, next - hooks.now()))
  }

  /** Sends what is due. Settles once nothing more is: in that chat, or in all of them. */
  async function begin(chat?: string): Promise<void> {
    while (hooks.reading()) await hooks.reading()
    for (const item of hooks.online() ? due() : []) {
      if (!mayBegin(item)) continue
      const lane = laneOf(item)
      const key = keyOf(lane)
      if (item.change) servedChanges.add(key)
      // Noted before it starts, or anything that it triggers could start a second one.
      served.set(
        key,
        Promise.resolve().then(() => serve(lane, key)),
      )
    }
    wakeForNext()
    await (chat === undefined ? Promise.all(served.values()) : served.get(keyOf(chat)))
  }

  return {
    begin,
    wakeForNext,
    /** Settles once nothing of that chat is being tried. */
    over: (chat: string): Promise<void> | undefined => served.get(keyOf(chat)),
    /** Settles when a message may be written; the returned function lets the next one in. */
    takeTheLine: () =>
      new Promise<() => void>((enter) => void onTheLine(() => new Promise<void>((leave) => enter(leave)))),
    stop: () => clearTimeout(timer),
  }
}

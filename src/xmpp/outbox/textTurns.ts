import { taskQueue } from '@/core/taskQueue'
import type { OutboxItem } from '@/xmpp/outbox/outboxItems'

export interface TurnHooks {
  /** Whose texts wait now. */
  account(): string
  online(): boolean
  now(): number
  /** The texts that are next in their chats, oldest first. */
  next(): readonly OutboxItem[]
  /** The stored queue is still being read: until that settles, nobody's turn comes. */
  reading(): Promise<unknown> | undefined
  /** One try. Afterwards the text is gone, or waits for something. */
  attempt(item: OutboxItem): Promise<void>
}

/**
 * Whose turn it is. A chat's texts go one after the other, each once it is due, and no chat waits for another: only on
 * the line there is one text at a time.
 */
export function textTurns(hooks: TurnHooks) {
  /** By account and chat: the chats that are being served. */
  const served = new Map<string, Promise<void>>()
  /** A text that costs the connection takes no other along. */
  const onTheLine = taskQueue()
  let timer: ReturnType<typeof setTimeout> | undefined

  const keyOf = (chat: string) => `${hooks.account()} ${chat}`
  const due = () => hooks.next().filter(({ nextAt }) => nextAt <= hooks.now())

  async function serve(chat: string, key: string): Promise<void> {
    const owner = hooks.account()
    try {
      for (;;) {
        while (hooks.reading()) await hooks.reading()
        const item = hooks.account() === owner ? due().find(({ to }) => to === chat) : undefined
        if (!item || !hooks.online()) return
        await hooks.attempt(item)
      }
    } finally {
      served.delete(key) // in the same step as the last look: what is queued from now on is served anew
      wakeForNext()
    }
  }

  function wakeForNext(): void {
    clearTimeout(timer)
    if (!hooks.online()) return
    const waiting = hooks.next().filter(({ to }) => !served.has(keyOf(to)))
    const next = Math.min(...waiting.map(({ nextAt }) => nextAt))
    if (Number.isFinite(next)) timer = setTimeout(() => void begin(), Math.max(0, next - hooks.now()))
  }

  /** Tries what is due. Settles once nothing more is: in that chat, or in all of them. */
  async function begin(chat?: string): Promise<void> {
    while (hooks.reading()) await hooks.reading()
    for (const { to } of hooks.online() ? due() : []) {
      const key = keyOf(to)
      // It begins after it is noted, or whatever it touches could begin a second one.
      if (!served.has(key))
        served.set(
          key,
          Promise.resolve().then(() => serve(to, key)),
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
    /** Settles when a text may be written; the answer lets the next one. */
    takeTheLine: () =>
      new Promise<() => void>((enter) => void onTheLine(() => new Promise<void>((leave) => enter(leave)))),
    stop: () => clearTimeout(timer),
  }
}

import * as databases from 'fake-indexeddb'
import type { PlatformBridge, StoredSnapshot } from '@/core/platform/bridgeTypes'
import type { ChatMessage } from '@/core/session/chatMessage'

/** So long a browser takes at most to write down what a page stored. */
const LONGEST_UNWRITTEN_MS = 60_000

/** Like a browser's: lists its items, may be full, and forgets its last moments when the browser is killed. */
class TestStorage {
  /** How many more characters it takes. */
  room = Infinity
  /** Also when a few characters fit since something was deleted. */
  get isFull(): boolean {
    return this.room < Infinity
  }
  private readonly items = new Map<string, string>()
  private changes: { at: number; key: string; before: string | undefined }[] = []

  private change(key: string, text: string | undefined): void {
    const before = this.items.get(key)
    const sizeOf = (value: string | undefined) => (value === undefined ? 0 : key.length + value.length)
    const more = sizeOf(text) - sizeOf(before)
    if (more > Math.max(this.room, 0)) throw new DOMException('full', 'QuotaExceededError')
    const now = Date.now()
    this.changes = this.changes.filter(({ at }) => at > now - LONGEST_UNWRITTEN_MS)
    this.changes.push({ at: now, key, before })
    this.room -= more
    this.put(key, text)
  }
  private put(key: string, text: string | undefined): void {
    if (text === undefined) this.items.delete(key)
    else this.items.set(key, text)
  }
  /** As it was some time ago. */
  forgetLast(ms: number): void {
    const since = Date.now() - ms
    for (const { at, key, before } of this.changes.toReversed()) if (at > since) this.put(key, before)
    this.changes = []
  }

  asPageSeesIt(): Storage {
    const { items } = this
    const methods = {
      getItem: (key: string) => items.get(key) ?? null,
      setItem: (key: string, text: string) => this.change(key, String(text)),
      removeItem: (key: string) => this.change(key, undefined),
      key: (at: number) => [...items.keys()][at] ?? null,
    }
    return new Proxy({} as Storage, {
      get: (_, key) =>
        key === 'length' ? items.size : (methods[key as keyof typeof methods] ?? items.get(String(key))),
      ownKeys: () => [...items.keys()],
      getOwnPropertyDescriptor: (_, key) =>
        items.has(String(key)) ? { value: items.get(String(key)), enumerable: true, configurable: true } : undefined,
    })
  }
}

/** What outlives a run of the program. */
export class Disk {
  readonly local = new TestStorage()
  readonly databases = new databases.IDBFactory()
  private readonly chats = new Map<string, ChatMessage[]>()
  private readonly keys = new Map<string, StoredSnapshot>()

  /** What a shell does for the program: it keeps the chats and the keys. */
  shell(platform: 'win32' | 'android', windowIsFocused: () => boolean): PlatformBridge {
    const { chats, keys } = this
    return {
      platform,
      windowIsFocused,
      historyGetAll: () => Promise.resolve({ ok: true, chats: structuredClone(Object.fromEntries(chats)) }),
      historyPut(_account, chat, messages) {
        chats.set(chat, structuredClone(messages))
        return Promise.resolve({ ok: true })
      },
      historyDelete(_account, chat) {
        chats.delete(chat)
        return Promise.resolve({ ok: true })
      },
      omemoLoad: (account) => Promise.resolve({ ok: true, snapshot: structuredClone(keys.get(account) ?? null) }),
      omemoSave(account, snapshot) {
        keys.set(account, structuredClone(snapshot))
        return Promise.resolve({ ok: true })
      },
    }
  }
}

export const newSessionStorage = (): Storage => new TestStorage().asPageSeesIt()

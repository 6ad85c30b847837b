import * as databases from 'fake-indexeddb'
import type { PlatformBridge, StoredSnapshot } from '@/core/platform/bridgeTypes'
import type { ChatMessage } from '@/core/session/chatMessage'
import { trueNow } from '@/shell/testing/trueTime'

/** A page, as the others of its browser know it. */
export interface Tab {
  readonly isOpen: boolean
  does(work: () => void): void
}

/** Told of an item that a page changed: what it held before, and what it holds now. */
type TellChange = (key: string, before: string | null, after: string | null) => void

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
    const now = trueNow()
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
    const since = trueNow() - ms
    for (const { at, key, before } of this.changes.toReversed()) if (at > since) this.put(key, before)
    this.changes = []
  }

  asPageSeesIt(tellChange: TellChange = () => {}): Storage {
    const { items } = this
    const change = (key: string, text: string | undefined) => {
      const before = items.get(key)
      this.change(key, text)
      if (before !== text) tellChange(key, before ?? null, text ?? null)
    }
    const methods = {
      getItem: (key: string) => items.get(key) ?? null,
      setItem: (key: string, text: string) => change(key, String(text)),
      removeItem: (key: string) => change(key, undefined),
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

interface HeldLock {
  name: string
  isShared: boolean
  owner: Tab
}
type LockWork = (lock: object | null) => unknown

/** The named locks of a browser: a page lets go of its own when it ends, however that happens. */
class TestLocks {
  private held: HeldLock[] = []
  private waiting: { lock: HeldLock; grant: () => void }[] = []

  private isFree = (wanted: HeldLock) =>
    this.held.every(
      ({ name, isShared, owner }) => name !== wanted.name || !owner.isOpen || (isShared && wanted.isShared),
    )

  private letGo(lock: HeldLock): void {
    this.held = this.held.filter((other) => other !== lock)
    this.grantNext()
  }
  /** Also to be called when a page has ended. */
  grantNext(): void {
    this.held = this.held.filter(({ owner }) => owner.isOpen)
    this.waiting = this.waiting.filter(({ lock }) => lock.owner.isOpen)
    for (const each of this.waiting.slice()) {
      if (!this.isFree(each.lock)) continue
      this.waiting = this.waiting.filter((other) => other !== each)
      this.held.push(each.lock)
      each.grant()
    }
  }

  asPageSeesThem(owner: Tab) {
    return {
      request: async (name: string, options: LockOptions | LockWork, given?: LockWork): Promise<unknown> => {
        const work = given ?? (options as LockWork)
        const { mode, ifAvailable } = given ? (options as LockOptions) : ({} as LockOptions)
        const lock = { name, isShared: mode === 'shared', owner }
        if (this.isFree(lock)) this.held.push(lock)
        else if (ifAvailable) return work(null)
        else await new Promise<void>((grant) => this.waiting.push({ lock, grant }))
        try {
          return await work({ name, mode })
        } finally {
          this.letGo(lock)
        }
      },
      query: () => Promise.resolve({ held: this.held.filter(({ owner: { isOpen } }) => isOpen), pending: [] }),
    }
  }
}

/** What outlives a run of the program. Several pages may share it, as the tabs of a browser do. */
export class Disk {
  readonly local = new TestStorage()
  readonly locks = new TestLocks()
  readonly tabs = new Set<Tab>()
  /** By name: the ends of the channels through which tabs talk. */
  readonly channels = new Set<{ name: string; owner: Tab; hear: (data: unknown) => void }>()
  /** A page has ended. */
  forget(tab: Tab): void {
    this.tabs.delete(tab)
    for (const end of this.channels) if (end.owner === tab) this.channels.delete(end)
    this.locks.grantNext()
  }
  /** The desktop shell's profile folder. */
  private profile: { account: unknown; settings: unknown } = { account: null, settings: {} }
  readonly databases = new databases.IDBFactory()
  /** No file fits any more, though small things do. */
  hasNoRoomForFiles = false
  private readonly chats = new Map<string, ChatMessage[]>()
  private readonly keys = new Map<string, StoredSnapshot>()

  /** What a shell does for the program: it keeps the chats and the keys. */
  shell(platform: 'win32' | 'android', windowIsFocused: () => boolean): PlatformBridge {
    const { chats, keys, profile } = this
    const profileFolder: PlatformBridge = {
      profileLoad: () => Promise.resolve({ path: 'profile.json', ...structuredClone(profile) }),
      profileSaveSettings(settings) {
        profile.settings = structuredClone(settings)
        return Promise.resolve({ ok: true })
      },
      profileSaveAccount(account) {
        profile.account = structuredClone(account)
        return Promise.resolve({ ok: true })
      },
      profileClearAccount() {
        profile.account = null
        return Promise.resolve({ ok: true })
      },
    }
    return {
      ...(platform === 'win32' && profileFolder),
      platform,
      windowIsFocused,
      historyGetAll(account) {
        const own = [...chats].filter(([key]) => key.startsWith(`${account} `))
        const found = Object.fromEntries(own.map(([key, messages]) => [key.slice(account.length + 1), messages]))
        return Promise.resolve({ ok: true, chats: structuredClone(found) })
      },
      historyPut(account, chat, messages) {
        chats.set(`${account} ${chat}`, structuredClone(messages))
        return Promise.resolve({ ok: true })
      },
      historyDelete(account, chat) {
        chats.delete(`${account} ${chat}`)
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

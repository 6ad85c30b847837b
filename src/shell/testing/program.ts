import { AsyncLocalStorage } from 'node:async_hooks'
import { nextTask } from '@/core/nextTask'
import { type Disk, newSessionStorage } from '@/shell/testing/disk'
import type { SimulatedMedia } from '@/shell/testing/media'
import { clock } from '@/shell/testing/trueTime'

const running = new AsyncLocalStorage<Program>()
/** Those that haven't ended. */
export const programs = new Set<Program>()

/** Whose work is being done at this moment. */
export const currentProgram = (): Program | undefined => running.getStore()

clock.ahead = () => currentProgram()?.clockMs ?? 0

/** What the other tabs hear when one changes an item of local storage. */
function storageEvent(key: string, oldValue: string | null, newValue: string | null): Event {
  const event = new StorageEvent('storage', { key, oldValue, newValue, storageArea: localStorage })
  Object.defineProperty(event, 'isTrusted', { value: true })
  return event
}

/** A device that knows where it is, and tells whoever watches once it moves. */
class TestGps {
  place = { latitude: 55, longitude: 37 }
  private readonly watchers = new Map<number, (position: object) => void>()
  private ids = 0
  private readonly position = () => ({
    coords: { ...this.place, speed: null, heading: null, accuracy: 10, altitude: null },
  })

  moveTo(latitude: number): void {
    this.place = { latitude, longitude: 37 }
    for (const tell of this.watchers.values()) tell(this.position())
  }
  watchPosition(onFix: (position: object) => void): number {
    const id = ++this.ids
    this.watchers.set(id, onFix)
    setTimeout(() => this.watchers.get(id)?.(this.position()), 200)
    return id
  }
  clearWatch(id: number): void {
    this.watchers.delete(id)
  }
  getCurrentPosition(onFix: (position: object) => void): void {
    setTimeout(() => onFix(this.position()), 200)
  }
}

/** One run of the program, from its start until it is closed. What it does then changes nothing any more. */
export class Program {
  isOpen = true
  hasServer = true
  hasNetwork = true
  /** So long takes whatever the server says. */
  lagMs = 0
  /** Its window is before its user's eyes. */
  isFront = true
  /** When its user last touched it. */
  private touchedAt = Date.now()
  /** So far its device's clock is ahead. */
  clockMs = 0
  /** The next signal of a call comes once more, so many ms later. */
  repeatsAfter = 0
  readonly media = new Set<SimulatedMedia>()
  readonly lines = new Set<{ terminate(): void }>()
  readonly gps = new TestGps()
  /** Its object URLs. */
  readonly copies = new Map<string, Blob>()
  readonly globals: Record<string, object>
  /** Sees each stanza before it leaves. */
  readonly onWritten: (stanza: string) => void
  /** What a sleeping device will do when it wakes up. */
  private put: (() => void)[] | undefined

  readonly name: string

  readonly disk: Disk

  /** What it writes into databases: whatever isn't committed when the page ends never was. */
  readonly transactions = new Set<IDBTransaction>()

  /** What it told its user in passing. */
  readonly toasts: string[] = []

  constructor(
    name: string,
    disk: Disk,
    shell: 'win32' | 'android' | undefined,
    onWritten: (stanza: string) => void,
    session: object = newSessionStorage(),
  ) {
    this.name = name
    this.onWritten = onWritten
    this.disk = disk
    disk.tabs.add(this)
    programs.add(this)
    const tellTabs = (key: string, before: string | null, after: string | null) => {
      for (const tab of disk.tabs)
        if (tab !== this && tab.isOpen)
          void nextTask().then(() => tab.does(() => void window.dispatchEvent(storageEvent(key, before, after))))
    }
    const bridge = shell && { tremzorchat: disk.shell(shell, () => this.isFront) }
    this.globals = {
      localStorage: disk.local.asPageSeesIt(tellTabs),
      indexedDB: disk.databases,
      sessionStorage: session,
      window: Object.assign(new EventTarget(), { innerWidth: 400, matchMedia: () => ({ matches: false }) }, bridge),
      document: Object.assign(new EventTarget(), {
        hasFocus: () => this.isFront,
        hidden: false,
        visibilityState: 'visible',
        querySelector: () => null,
        querySelectorAll: () => [],
        getSelection: () => null,
      }),
      navigator: { locks: disk.locks.asPageSeesThem(this), onLine: true, geolocation: this.gps },
    }
  }

  run = <T>(work: () => T): T => running.run(this, work)

  /** Now, when the device wakes up, or never. */
  does(work: () => void): void {
    if (this.put) this.put.push(work)
    else if (this.isOpen) this.run(work)
  }
  after(ms: number, work: () => void): void {
    this.run(() => void setTimeout(work, ms))
  }

  get isAsleep(): boolean {
    return this.put !== undefined
  }
  sleep(): void {
    this.put ??= []
  }
  wake(): void {
    const { put = [] } = this
    this.put = undefined
    for (const work of put) this.does(work)
    this.does(() => void document.dispatchEvent(new Event('visibilitychange')))
  }

  /** Whoever has touched nothing for two minutes may have gone, and leaves the window open. */
  get isWatched(): boolean {
    return this.isFront && Date.now() - this.touchedAt <= 120_000
  }

  comesToFront(isFront: boolean): void {
    if (isFront) {
      this.touchedAt = Date.now()
      for (const type of ['pointerdown', 'pointerup']) this.does(() => void window.dispatchEvent(new Event(type)))
    }
    if (this.isFront === isFront) return
    this.isFront = isFront
    Object.assign(this.globals.document!, { hidden: !isFront, visibilityState: isFront ? 'visible' : 'hidden' })
    this.does(() => {
      window.dispatchEvent(new Event(isFront ? 'focus' : 'blur'))
      document.dispatchEvent(new Event('visibilitychange'))
    })
  }

  end(): void {
    this.isOpen = false
    programs.delete(this)
    for (const transaction of this.transactions)
      try {
        transaction.abort()
      } catch {
        // it has just ended by itself
      }
  }

  cutLines(): void {
    for (const line of this.lines) line.terminate()
  }
}

/** Stands for that part of whichever program's page the work belongs to. */
export function ofCurrentProgram(name: string): object {
  const owner = () => running.getStore()!.globals[name]!
  return new Proxy(
    {},
    {
      get(_target, key) {
        const value: unknown = Reflect.get(owner(), key)
        return typeof value === 'function' ? value.bind(owner()) : value
      },
      set: (_target, key, value) => Reflect.set(owner(), key, value),
      has: (_target, key) => Reflect.has(owner(), key),
      ownKeys: () => Reflect.ownKeys(owner()),
      getOwnPropertyDescriptor(_target, key) {
        const own = Reflect.getOwnPropertyDescriptor(owner(), key)
        return own && { ...own, configurable: true }
      },
    },
  )
}

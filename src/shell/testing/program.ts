import { AsyncLocalStorage } from 'node:async_hooks'
import { type Disk, newSessionStorage } from '@/shell/testing/disk'
import type { SimulatedMedia } from '@/shell/testing/media'

const running = new AsyncLocalStorage<Program>()

/** Whose work is being done at this moment. */
export const currentProgram = (): Program | undefined => running.getStore()

const newLocks = () => ({
  request: (name: string, _options: unknown, held: (lock: object) => Promise<void>) => held({ name }),
})

/** One run of the program, from its start until it is closed. What it does then changes nothing any more. */
export class Program {
  isOpen = true
  hasServer = true
  hasNetwork = true
  /** So long takes whatever the server says. */
  lagMs = 0
  /** Its window is before its user's eyes. */
  isFront = true
  /** The next signal of a call comes once more, so many ms later. */
  repeatsAfter = 0
  readonly media = new Set<SimulatedMedia>()
  readonly lines = new Set<{ terminate(): void }>()
  readonly globals: Record<string, object>
  /** Sees each stanza before it leaves. */
  readonly onWritten: (stanza: string) => void
  /** What a sleeping device will do when it wakes up. */
  private put: (() => void)[] | undefined

  readonly name: string

  constructor(name: string, disk: Disk, shell: 'win32' | 'android' | undefined, onWritten: (stanza: string) => void) {
    this.name = name
    this.onWritten = onWritten
    const bridge = shell && { tremzorchat: disk.shell(shell, () => this.isFront) }
    this.globals = {
      localStorage: disk.local.asPageSeesIt(),
      indexedDB: disk.databases,
      sessionStorage: newSessionStorage(),
      window: Object.assign(new EventTarget(), { innerWidth: 400, matchMedia: () => ({ matches: false }) }, bridge),
      document: Object.assign(new EventTarget(), {
        hasFocus: () => this.isFront,
        hidden: false,
        visibilityState: 'visible',
      }),
      navigator: { locks: newLocks(), onLine: true },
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

  comesToFront(isFront: boolean): void {
    if (this.isFront === isFront) return
    this.isFront = isFront
    Object.assign(this.globals.document!, { hidden: !isFront, visibilityState: isFront ? 'visible' : 'hidden' })
    this.does(() => {
      window.dispatchEvent(new Event(isFront ? 'focus' : 'blur'))
      document.dispatchEvent(new Event('visibilitychange'))
    })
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

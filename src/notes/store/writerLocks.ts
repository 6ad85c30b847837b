/* One window writes a vault; the others read. Holders in one window share its lock. */

const LOCK_PREFIX = 'tremzorchat-zozazud-writer:'

type LockAnswer = 'ready' | 'busy' | 'unavailable'
export type WriterLease = { status: 'ready'; release: () => void } | { status: 'busy' | 'unavailable' }

interface WriterLockEntry {
  key: string
  /** Stands for one tenure of the lock in this window. */
  token: object
  refs: number
  state: 'pending' | 'held' | 'releasing' | 'closed'
  ready: Later<LockAnswer>
  /** The granted lock is kept until this settles. */
  held: Later<void>
  /** The platform has it back. */
  completed: Later<void>
}

interface Later<T> {
  promise: Promise<T>
  /** Only the first call counts. */
  resolve: (value: T) => void
}

function later<T>(): Later<T> {
  let resolve!: (value: T) => void
  const promise = new Promise<T>((settle) => (resolve = settle))
  return { promise, resolve }
}

export class VaultWriterLocks {
  private readonly entries = new Map<string, WriterLockEntry>()
  /** What has unsaved changes stays locked after its last holder went. */
  private readonly pins = new Set<string>()
  private readonly service: () => LockManager | undefined

  constructor(service: () => LockManager | undefined = () => globalThis.navigator?.locks) {
    this.service = service
  }

  async acquire(key: string): Promise<WriterLease> {
    let entry = this.entries.get(key)
    if (!entry || entry.state === 'releasing' || entry.state === 'closed') {
      const previous = entry?.completed.promise
      entry = {
        key,
        token: {},
        refs: 1,
        state: 'pending',
        ready: later(),
        held: later(),
        completed: later(),
      }
      this.entries.set(key, entry)
      void this.request(entry, previous)
    } else entry.refs++
    const status = await entry.ready.promise
    if (status !== 'ready') return { status }
    if (!this.isHeld(entry)) return { status: 'unavailable' }
    let holds = true
    const holder = entry
    const release = () => {
      if (!holds) return
      holds = false
      holder.refs--
      this.releaseUnused(holder)
    }
    return { status: 'ready', release }
  }

  owns(key: string): boolean {
    return this.token(key) !== undefined
  }

  token(key: string): object | undefined {
    const entry = this.entries.get(key)
    return entry && this.isHeld(entry) ? entry.token : undefined
  }

  pin(key: string, on: boolean): void {
    if (on) this.pins.add(key)
    else {
      this.pins.delete(key)
      const entry = this.entries.get(key)
      if (entry) this.releaseUnused(entry)
    }
  }

  isPinned(key: string): boolean {
    return this.pins.has(key)
  }

  get hasPins(): boolean {
    return this.pins.size > 0
  }

  private isHeld(entry: WriterLockEntry): boolean {
    return entry.state === 'held' && this.entries.get(entry.key) === entry
  }

  private releaseUnused(entry: WriterLockEntry): void {
    if (!this.isHeld(entry) || entry.refs > 0 || this.pins.has(entry.key)) return
    entry.state = 'releasing'
    entry.held.resolve()
  }

  private async request(entry: WriterLockEntry, previous?: Promise<void>): Promise<void> {
    try {
      await previous
      await this.service()?.request(LOCK_PREFIX + entry.key, { ifAvailable: true }, (lock) => {
        if (!lock) return entry.ready.resolve('busy')
        entry.state = 'held'
        entry.ready.resolve('ready')
        return entry.held.promise
      })
    } catch {
      // without the lock nothing is written; whoever asked reads so below
    } finally {
      entry.state = 'closed'
      if (this.entries.get(entry.key) === entry) this.entries.delete(entry.key)
      entry.ready.resolve('unavailable')
      entry.completed.resolve()
    }
  }
}

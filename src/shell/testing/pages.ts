import * as databases from 'fake-indexeddb'
import { vi } from 'vitest'
import { nextTask } from '@/core/nextTask'
import { testWorker } from '@/crypto/testing/browser'
import { currentProgram, type Program } from '@/shell/testing/program'

/* What every page has beside its own globals: a clock, tabs that talk, databases, workers and copies of files. */

/** Each program's clock may be wrong. */
function pageClock(): DateConstructor {
  const WorldDate = Date
  const now = () => WorldDate.now() + (currentProgram()?.clockMs ?? 0)
  return new Proxy(WorldDate, {
    get: (date, key) => (key === 'now' ? now : (Reflect.get(date, key) as unknown)),
    construct: (date, args: unknown[]) => Reflect.construct(date, args.length > 0 ? args : [now()]) as object,
  })
}

/** Through it the tabs of a browser talk. */
class TabChannel extends EventTarget {
  private readonly end: { name: string; owner: Program; hear: (data: unknown) => void }

  constructor(name: string) {
    super()
    const owner = currentProgram()!
    const hear = (data: unknown) => void this.dispatchEvent(new MessageEvent('message', { data }))
    this.end = { name, owner, hear }
    owner.disk.channels.add(this.end)
  }
  postMessage(data: unknown): void {
    const { name, owner } = this.end
    const said = structuredClone(data)
    for (const other of owner.disk.channels)
      if (other !== this.end && other.name === name && other.owner.isOpen)
        void nextTask().then(() => other.owner.does(() => other.hear(said)))
  }
  close(): void {
    this.end.owner.disk.channels.delete(this.end)
  }
}

/** Answers how to undo it. A spy would keep every file that passes. */
function replace<Of extends object, Name extends keyof Of>(of: Of, name: Name, by: (was: Of[Name]) => Of[Name]) {
  const was = of[name]
  of[name] = by(was)
  return () => void (of[name] = was)
}

/** What a page was writing into a database when it ended never was, and it writes nothing more. */
const followTransactions = () =>
  replace(
    databases.IDBDatabase.prototype,
    'transaction',
    (begin) =>
      function (this: IDBDatabase, ...args) {
        const program = currentProgram()
        if (program?.isOpen === false) throw new DOMException('the page has ended', 'InvalidStateError')
        const transaction = begin.apply(this, args)
        if (!program || args[1] !== 'readwrite') return transaction
        const { transactions } = program
        transactions.add(transaction)
        for (const end of ['complete', 'abort'])
          transaction.addEventListener(end, () => transactions.delete(transaction))
        replace(transaction, 'commit', (commit) => () => {
          transactions.delete(transaction)
          commit.call(transaction)
        })
        return transaction
      },
  )

/** A disk can be too full for files alone. */
const refuseFiles = () =>
  replace(
    IDBObjectStore.prototype,
    'put',
    (put) =>
      function (this: IDBObjectStore, ...item) {
        if (this.name === 'files' && currentProgram()?.disk.hasNoRoomForFiles)
          throw new DOMException('full', 'QuotaExceededError')
        return put.apply(this, item)
      },
  )

/** Files are encrypted without a thread of their own. */
class MissingWorker {
  onerror = () => {}
  constructor() {
    void Promise.resolve().then(() => this.onerror())
  }
  postMessage(): void {}
  terminate(): void {}
}

let copiesMade = 0

/** Answers how to take it all away. */
export function furnishPages(): () => void {
  vi.stubGlobal('Date', pageClock())
  vi.stubGlobal('BroadcastChannel', TabChannel)
  const CryptoWorker = testWorker({ asked: [], ignored: [] })
  vi.stubGlobal('Worker', function (url: URL | string) {
    return String(url).includes('cipherWorker') ? new MissingWorker() : new CryptoWorker()
  })
  const undo = [
    followTransactions(),
    refuseFiles(),
    replace(URL, 'createObjectURL', () => (blob) => {
      const url = `blob:${copiesMade++}`
      currentProgram()!.copies.set(url, blob as Blob)
      return url
    }),
    replace(URL, 'revokeObjectURL', () => (url) => void currentProgram()?.copies.delete(url)),
  ]
  return () => undo.forEach((each) => each())
}

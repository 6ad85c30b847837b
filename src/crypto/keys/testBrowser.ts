import { IDBFactory } from 'fake-indexeddb'
import { vi } from 'vitest'
import type { PlatformBridge } from '@/core/platform/bridgeTypes'
import { handleWorkerRequest } from '@/crypto/worker/operations'
import type { WorkerRequest } from '@/crypto/worker/protocol'
import { SnapshotKeyStore } from '@/crypto/worker/snapshotKeyStore'

type Request = WorkerRequest & { id: number }

/** The crypto worker without its thread. */
class TestWorker {
  /** Every operation that any worker was asked for. */
  static asked: string[] = []
  /** Operations that are never answered. */
  static ignored: string[] = []
  onmessage?: (event: { data: unknown }) => void
  onerror?: (event: { message: string }) => void
  private readonly store = new SnapshotKeyStore()
  private queue = Promise.resolve()

  postMessage(message: Request): void {
    const request = structuredClone(message)
    TestWorker.asked.push(request.op)
    if (TestWorker.ignored.includes(request.op)) return
    this.queue = this.queue.then(async () => {
      const reply = await handleWorkerRequest(this.store, request)
      this.onmessage?.({ data: structuredClone(reply) })
    })
  }
  terminate(): void {}
}

class TestLocks {
  private readonly taken = new Set<string>()
  async request(name: string, _options: unknown, held: (lock: object | null) => Promise<void> | undefined) {
    if (this.taken.has(name)) return held(null)
    this.taken.add(name)
    await held({ name })
    this.taken.delete(name)
  }
}

/** A browser whose stores outlive its pages. Needs `vi.unstubAllGlobals` afterwards. */
export function testBrowser(bridge?: PlatformBridge) {
  const items = new Map<string, string>()
  const local = {
    items,
    /** Refuses writes like a full storage. */
    full: false,
    getItem: (key: string) => items.get(key) ?? null,
    setItem(key: string, value: string) {
      if (local.full) throw new Error('QuotaExceededError')
      items.set(key, value)
    },
    removeItem: (key: string) => items.delete(key),
  }
  const page = new EventTarget()
  TestWorker.asked = []
  TestWorker.ignored = []
  vi.stubGlobal('localStorage', local)
  vi.stubGlobal('indexedDB', new IDBFactory())
  vi.stubGlobal('Worker', TestWorker)
  vi.stubGlobal('window', Object.assign(page, { tremzorchat: bridge }))
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }))
  const locks = new TestLocks()
  vi.stubGlobal('navigator', { locks })

  return {
    local,
    page,
    worker: TestWorker,
    /** Loads the program anew; the old page's lock is gone with it, unless it stays open. */
    async openPage({ besides = false } = {}) {
      if (!besides) vi.stubGlobal('navigator', { locks: new TestLocks() })
      vi.resetModules()
      return {
        ...(await import('./workerOperations')),
        ...(await import('./accountKeys')),
        ...(await import('./workerClient')),
      }
    },
  }
}

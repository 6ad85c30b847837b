import { vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import type { PlatformBridge } from '@/core/platform/bridgeTypes'
import { handleWorkerRequest } from '@/crypto/worker/operations'
import type { WorkerOp, WorkerRequest } from '@/crypto/worker/protocol'
import { SnapshotKeyStore } from '@/crypto/worker/snapshotKeyStore'

/** What all workers of a test were asked for, in order, and which operations they leave unanswered. */
interface WorkerRecord {
  asked: WorkerOp[]
  ignored: WorkerOp[]
}

/** The crypto worker without its thread. */
export const testWorker = (record: WorkerRecord) =>
  class {
    onmessage?: (event: { data: unknown }) => void
    private readonly store = new SnapshotKeyStore()
    private queue = Promise.resolve()

    postMessage(message: WorkerRequest & { id: number }): void {
      const request = structuredClone(message)
      record.asked.push(request.op)
      if (record.ignored.includes(request.op)) return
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

/** A browser whose stores outlive its pages. `vi.unstubAllGlobals` removes it. */
export function testBrowser(bridge?: PlatformBridge) {
  const local = new Map<string, string>()
  const page = new EventTarget()
  const worker: WorkerRecord = { asked: [], ignored: [] }
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => local.get(key) ?? null,
    setItem: (key: string, value: string) => local.set(key, value),
    removeItem: (key: string) => local.delete(key),
  })
  emptyDatabases()
  vi.stubGlobal('Worker', testWorker(worker))
  vi.stubGlobal('window', Object.assign(page, { tremzorchat: bridge }))
  vi.stubGlobal('document', Object.assign(new EventTarget(), { hasFocus: () => true }))
  vi.stubGlobal('navigator', { locks: new TestLocks() })

  return {
    local,
    page,
    worker,
    /** Loads the program anew. The page before it is gone and with it its lock, unless this is a second tab. */
    async openPage({ secondTab = false } = {}) {
      if (!secondTab) vi.stubGlobal('navigator', { locks: new TestLocks() })
      vi.resetModules()
      return {
        ...(await import('@/crypto/keys/workerOperations')),
        ...(await import('@/crypto/keys/accountKeys')),
        ...(await import('@/crypto/keys/identityBackup')),
        ...(await import('@/crypto/keys/workerClient')),
      }
    },
  }
}

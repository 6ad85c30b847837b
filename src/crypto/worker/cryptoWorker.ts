import { handleWorkerRequest } from './operations'
import type { WorkerRequest } from './protocol'
import { SnapshotKeyStore } from './snapshotKeyStore'

// Old web views have the object without its parts.
if (!globalThis.crypto?.subtle || !globalThis.crypto.getRandomValues) throw new Error('WebCrypto not found')

const store = new SnapshotKeyStore()
let queue: Promise<void> = Promise.resolve()

/** One request at a time, in the order of arrival. */
self.onmessage = ({ data: request }: MessageEvent<WorkerRequest & { id: number }>) => {
  queue = queue
    .then(async () => self.postMessage(await handleWorkerRequest(store, request)))
    .catch((error: unknown) => console.error('crypto worker reply failed', error)) // the next request still gets its turn
}

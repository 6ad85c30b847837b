import { signal } from '@/core/signal'
import { canDrawElsewhere } from '@/look/canvas/workerSurface'

/* The thread that draws skies, figures and the passport's glass. */

const SHORTEST_WAIT_MS = 5000
const LONGEST_WAIT_MS = 60_000

let worker: Worker | undefined
let waitMs = SHORTEST_WAIT_MS
let retry: ReturnType<typeof setTimeout> | undefined
const again = signal()

export function skyThread(): Worker {
  if (worker) return worker
  worker = new Worker(new URL('./skyWorker.ts', import.meta.url), { type: 'module' })
  worker.onerror = (event) => {
    worker = undefined
    if (event instanceof ErrorEvent) return // a picture failed in it; the others go on
    clearTimeout(retry) // its file didn't come
    retry = setTimeout(again.tell, waitMs)
    waitMs = Math.min(2 * waitMs, LONGEST_WAIT_MS)
  }
  return worker
}

/**
 * Starts a picture that the thread draws, and starts it anew when the thread didn't come: its canvas was given away.
 * The answer ends it.
 */
export function keepDrawn(start: () => () => void): () => void {
  if (!canDrawElsewhere()) return () => {}
  let end = start()
  const stopRetrying = again.subscribe(() => {
    end()
    end = start()
  })
  return () => {
    stopRetrying()
    end()
  }
}

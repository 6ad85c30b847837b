import { platformBridge } from '@/core/platform/bridgeTypes'
import { abortError } from '@/media/transport/mediaErrors'

/** How many attachments download at a time; the others queue, what is on screen first. */

export interface SlotOptions {
  /** Leaves the queue; a download that runs is not stopped. */
  signal?: AbortSignal
  /** Goes before all others that wait. */
  priority?: boolean
}

let activeMediaDownloads = 0
let waitingMediaDownloads: (() => void)[] = []

export const mediaDownloadConcurrency = (): number =>
  ['win32', 'darwin', 'linux'].includes(platformBridge()?.platform ?? '') ? 6 : 3

export const mustWaitForSlot = (): boolean => activeMediaDownloads >= mediaDownloadConcurrency()
export const waitingDownloadCount = (): number => waitingMediaDownloads.length

function joinQueue({ signal, priority }: SlotOptions): Promise<void> {
  return new Promise((resolve, reject) => {
    const leave = () => {
      waitingMediaDownloads = waitingMediaDownloads.filter((waiter) => waiter !== grant)
      reject(abortError())
    }
    const grant = () => {
      signal?.removeEventListener('abort', leave)
      resolve()
    }
    signal?.addEventListener('abort', leave, { once: true })
    waitingMediaDownloads = priority ? [grant, ...waitingMediaDownloads] : [...waitingMediaDownloads, grant]
  })
}

/** Resolves when a slot is held, which must be given back. Rejects with an abort error when the signal aborts first. */
export async function acquireDownloadSlot(options: SlotOptions = {}): Promise<void> {
  if (options.signal?.aborted) throw abortError()
  if (!mustWaitForSlot()) {
    activeMediaDownloads++
    return
  }
  await joinQueue(options)
  if (!options.signal?.aborted) return
  releaseMediaDownloadSlot()
  throw abortError()
}

/** Hands the slot to whoever waits first. */
export function releaseMediaDownloadSlot(): void {
  const [next, ...others] = waitingMediaDownloads
  waitingMediaDownloads = others
  if (next) next()
  else activeMediaDownloads = Math.max(0, activeMediaDownloads - 1)
}

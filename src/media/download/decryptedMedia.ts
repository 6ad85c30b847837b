import type { Bytes } from '@/core/bytes'
import {
  type DownloadOptions,
  downloadAndDecrypt,
  dropRunningDownloads,
  getMediaCacheGeneration,
} from '@/media/download/downloadAndDecrypt'
import { pictureType } from '@/media/download/pictureType'
import { isAesgcmUrl, mimeFromExtension } from '@/media/transport/encryptedLink'
import { abortError } from '@/media/transport/mediaErrors'
import { repairRecording } from '@/media/transport/repairRecording'

/** Every shown attachment is downloaded and decrypted once, and then has one address as long as there is room. */

type Feedback = { phase: 'download'; received: number; total: number | null } | { phase: 'decrypt' }

interface RunningDownload {
  result: Promise<string>
  last?: Feedback
  observers: Set<DownloadOptions>
}

interface KeptMedia {
  url: string
  size: number
  /** How many places show it. */
  shown: number
  usedAt: number
}

/** Three days of photos, voice messages and video notes; a program that runs for a month would keep gigabytes. */
const MOST_KEPT_BYTES = 500 * 1024 * 1024
/** Whoever got an address uses it by then. */
const IN_USE_MS = 10 * 60_000

/** By link, the one that was shown last at the end. */
const keptMedia = new Map<string, KeptMedia>()
/** Addresses of those that are pictures by their bytes. An image element draws one whatever its type says. */
const checkedPictures = new Set<string>()
const mediaDownloads = new Map<string, RunningDownload>()

function tell(observer: DownloadOptions, feedback: Feedback): void {
  if (observer.signal?.aborted) return
  try {
    if (feedback.phase === 'decrypt') observer.onDecrypt?.()
    else observer.onProgress?.(feedback.received, feedback.total)
  } catch {
    // A broken viewer must not stop the download for the others.
  }
}

function dropOldest(): void {
  let size = [...keptMedia.values()].reduce((sum, kept) => sum + kept.size, 0)
  for (const [link, kept] of keptMedia) {
    if (size <= MOST_KEPT_BYTES) return
    if (kept.shown > 0 || performance.now() - kept.usedAt < IN_USE_MS) continue
    size -= kept.size
    keptMedia.delete(link)
    checkedPictures.delete(kept.url)
    URL.revokeObjectURL(kept.url)
  }
}

/** To be called while something shows the link; the answer tells that it doesn't any more. */
export function noteShown(link: string): () => void {
  const kept = keptMedia.get(link)
  if (!kept) return () => {}
  kept.shown++
  return () => {
    kept.shown--
    kept.usedAt = performance.now()
    if (keptMedia.get(link) !== kept) return
    keptMedia.delete(link)
    keptMedia.set(link, kept)
  }
}

async function keep(link: string, bytes: Bytes, claimed = 'application/octet-stream'): Promise<string> {
  const generation = getMediaCacheGeneration()
  const recording = /^(audio|video)\//i.test(claimed)
  const picture = recording ? undefined : await pictureType(bytes)
  if (generation !== getMediaCacheGeneration()) throw abortError()
  const type = picture ?? (/^image\//i.test(claimed) ? 'application/octet-stream' : claimed)
  const blob = new Blob([recording ? repairRecording(bytes) : bytes], { type })
  const url = URL.createObjectURL(blob)
  keptMedia.set(link, { url, size: blob.size, shown: 0, usedAt: performance.now() })
  if (picture) checkedPictures.add(url)
  dropOldest()
  return url
}

export const keepPlainPicture = (link: string, bytes: Bytes): Promise<string> => keep(link, bytes)
export const isCheckedPicture = (url: string): boolean => checkedPictures.has(url)

function startDownload(link: string, mime: string | undefined, options: DownloadOptions): RunningDownload {
  const observers = new Set<DownloadOptions>()
  const report = (last: Feedback) => {
    running.last = last
    for (const observer of observers) tell(observer, last)
  }
  const keepDecrypted = (plain: Bytes, httpsUrl: string) => keep(link, plain, mime || mimeFromExtension(httpsUrl))
  const { signal, priority, mostBytes } = options
  const running: RunningDownload = {
    observers,
    result: downloadAndDecrypt(
      link,
      {
        signal,
        priority,
        mostBytes,
        onProgress: (received, total) => report({ phase: 'download', received, total }),
        onDecrypt: () => report({ phase: 'decrypt' }),
      },
      keepDecrypted,
    ).finally(() => {
      if (mediaDownloads.get(link) === running) mediaDownloads.delete(link)
      observers.clear()
    }),
  }
  return running
}

/** The address to show: a plain link is its own, an encrypted one gets that of its decrypted bytes. */
export async function mediaObjectUrl(link: string, mime?: string, options: DownloadOptions = {}): Promise<string> {
  if (!isAesgcmUrl(link)) return link
  const known = keptMedia.get(link)
  if (known) {
    known.usedAt = performance.now()
    return known.url
  }
  let running = mediaDownloads.get(link)
  if (!running) {
    running = startDownload(link, mime, options)
    mediaDownloads.set(link, running)
  }
  if ((options.onProgress || options.onDecrypt) && !options.signal?.aborted) {
    running.observers.add(options)
    if (running.last) tell(options, running.last)
  }
  return running.result
}

export const cachedMediaObjectUrl = (link: string): string | undefined => keptMedia.get(link)?.url

/** Whether the link can be shown at once. */
export const hasMediaObjectUrl = (link: string): boolean => link !== '' && (!isAesgcmUrl(link) || keptMedia.has(link))

/** Forgets the account's decrypted files. Running downloads stop at their next step. */
export function revokeMediaObjectUrls(): void {
  dropRunningDownloads()
  for (const { url } of keptMedia.values()) URL.revokeObjectURL(url)
  keptMedia.clear()
  checkedPictures.clear()
  for (const { observers } of mediaDownloads.values()) observers.clear()
  mediaDownloads.clear()
}

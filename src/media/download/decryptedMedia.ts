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

/** Every shown attachment is downloaded and decrypted once, and then has one address until the account changes. */

type Feedback = { phase: 'download'; received: number; total: number | null } | { phase: 'decrypt' }

interface RunningDownload {
  result: Promise<string>
  last?: Feedback
  observers: Set<DownloadOptions>
}

const mediaObjectUrls = new Map<string, string>()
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

async function keep(link: string, bytes: Bytes, claimed = 'application/octet-stream'): Promise<string> {
  const generation = getMediaCacheGeneration()
  const recording = /^(audio|video)\//i.test(claimed)
  const picture = recording ? undefined : await pictureType(bytes)
  if (generation !== getMediaCacheGeneration()) throw abortError()
  const type = picture ?? (/^image\//i.test(claimed) ? 'application/octet-stream' : claimed)
  const url = URL.createObjectURL(new Blob([recording ? repairRecording(bytes) : bytes], { type }))
  mediaObjectUrls.set(link, url)
  if (picture) checkedPictures.add(url)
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
  const known = mediaObjectUrls.get(link)
  if (known) return known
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

export const cachedMediaObjectUrl = (link: string): string | undefined => mediaObjectUrls.get(link)

/** Whether the link can be shown at once. */
export const hasMediaObjectUrl = (link: string): boolean =>
  link !== '' && (!isAesgcmUrl(link) || mediaObjectUrls.has(link))

/** Forgets the account's decrypted files. Running downloads stop at their next step. */
export function revokeMediaObjectUrls(): void {
  dropRunningDownloads()
  for (const url of mediaObjectUrls.values()) URL.revokeObjectURL(url)
  mediaObjectUrls.clear()
  checkedPictures.clear()
  for (const { observers } of mediaDownloads.values()) observers.clear()
  mediaDownloads.clear()
}

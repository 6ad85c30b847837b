import { isAllowedFetchUrl } from '@/core/net/fetchPolicy'
import { platformNetFetch } from '@/core/net/platformFetch'
import {
  cachedMediaObjectUrl,
  isCheckedPicture,
  keepPlainPicture,
  mediaObjectUrl,
} from '@/media/download/decryptedMedia'
import { type DownloadOptions, getMediaCacheGeneration } from '@/media/download/downloadAndDecrypt'
import { acquireDownloadSlot, releaseMediaDownloadSlot } from '@/media/download/downloadSlots'
import { fetchWithin } from '@/media/download/largeFiles'
import { isAesgcmUrl } from '@/media/transport/encryptedLink'
import { abortError } from '@/media/transport/mediaErrors'
import { fetchedBody } from '@/media/transport/mediaFetch'

/** What shows in place of a picture: a file to save, a link, or a button, since only the browser itself may read it. */
export type InsteadOfPicture = 'file' | 'link' | 'button'

export class NoPicture extends Error {
  readonly instead: InsteadOfPicture
  constructor(instead: InsteadOfPicture) {
    super(instead)
    this.instead = instead
  }
}

/** The address of a picture whose bytes were checked, if they are there already. */
export function cachedPictureUrl(link: string): string | undefined {
  const url = cachedMediaObjectUrl(link)
  return url && isCheckedPicture(url) ? url : undefined
}

/** The same after a download. Throws `NoPicture` for what may not be drawn. */
export async function pictureObjectUrl(link: string, mime?: string, options: DownloadOptions = {}): Promise<string> {
  const url = isAesgcmUrl(link)
    ? await mediaObjectUrl(link, mime, options)
    : (cachedMediaObjectUrl(link) ?? (await shareFetch(link, options)))
  if (!isCheckedPicture(url)) throw new NoPicture('file')
  return url
}

const running = new Map<string, Promise<string>>()

/** Rows come and go while a picture loads: it is asked for once. */
async function shareFetch(link: string, options: DownloadOptions): Promise<string> {
  const other = running.get(link)
  if (other) return other
  const fetching = fetchPlain(link, { ...options, signal: undefined }).finally(() => running.delete(link))
  running.set(link, fetching)
  return fetching
}

async function fetchPlain(link: string, options: DownloadOptions): Promise<string> {
  if (!isAllowedFetchUrl(link)) throw new NoPicture('link')
  const generation = getMediaCacheGeneration()
  await acquireDownloadSlot(options)
  try {
    const answer = await fetchWithin(options.mostBytes, options.onProgress, (report) =>
      platformNetFetch({ url: link, responseType: 'arrayBuffer' }, report),
    )
    const body = fetchedBody(answer)
    if (generation !== getMediaCacheGeneration()) throw abortError()
    if (typeof body === 'string') throw new NoPicture('button')
    return await keepPlainPicture(link, body)
  } finally {
    releaseMediaDownloadSlot()
  }
}

import { useEffect, useState } from 'react'
import { userErrorText } from '@/core/errorText'
import { isAllowedFetchUrl } from '@/core/net/fetchPolicy'
import { cachedMediaObjectUrl, mediaObjectUrl, noteShown } from '@/media/download/decryptedMedia'
import { getMediaCacheGeneration } from '@/media/download/downloadAndDecrypt'
import { LargeFile, MOST_UNASKED_BYTES } from '@/media/download/largeFiles'
import { cachedPictureUrl, type InsteadOfPicture, NoPicture, pictureObjectUrl } from '@/media/download/shownPictures'
import { isAesgcmUrl } from '@/media/transport/encryptedLink'
import { classifyMediaError, isAbortError, type MediaFailure, mediaRetryDelay } from '@/media/transport/mediaErrors'

interface MediaUrlOptions {
  /** Nothing starts before it is visible. */
  lazy: boolean
  visible: boolean
  /** Goes before other downloads. */
  priority?: boolean
  /** It will be drawn: only what is a picture by its bytes gets an address. */
  picture?: boolean
  /** The user asked for it: however large it is. */
  wanted?: boolean
}

interface Attempt {
  url?: string
  /** Automatic retries since the user last asked. */
  retries: number
}

/** How the running or ended download of one attempt stands. */
interface Outcome {
  attempt: Attempt
  url: string
  /** From 0 to 1, where the size is known. */
  progress?: number
  error?: string
  failureKind?: MediaFailure
  cancelled?: true
  instead?: InsteadOfPicture | 'large'
  /** Of a large file. */
  bytes?: number
}

export interface DecryptedMedia extends Pick<Outcome, 'progress' | 'error' | 'failureKind' | 'instead' | 'bytes'> {
  /** The address to show. */
  src?: string
  loading: boolean
  retry: () => void
}

/** Made on this device, as the preview of what is being sent. */
const isOwnSource = (url: string) => /^(blob|data):/i.test(url.trim())

/** The address that can be shown at once. A player gets a web address as it is, unless it leads into one's own house. */
function sourceOf(url: string, picture: boolean): string | undefined {
  if (isOwnSource(url)) return url
  if (picture) return cachedPictureUrl(url)
  return isAesgcmUrl(url) ? cachedMediaObjectUrl(url) : isAllowedFetchUrl(url) ? url : undefined
}

/** Downloads and decrypts an attachment for showing. Network failures are tried again, six times by itself. */
export function useDecryptedMediaUrl(
  url: string | undefined,
  mime: string | undefined,
  { lazy, visible, priority = true, picture = false, wanted: asked = false }: MediaUrlOptions,
): DecryptedMedia {
  const [attempt, setAttempt] = useState<Attempt>({ url, retries: 0 })
  const [outcome, setOutcome] = useState<Outcome>()
  const src = url ? sourceOf(url, picture) : undefined
  const wanted = Boolean(url) && !src && (picture || isAesgcmUrl(url)) && (!lazy || visible)

  useEffect(() => (url && src ? noteShown(url) : undefined), [url, src])

  useEffect(() => {
    if (!wanted || !url) return
    const run = new AbortController()
    const { signal } = run
    const mostBytes = asked ? undefined : MOST_UNASKED_BYTES
    const retries = attempt.url === url ? attempt.retries : 0
    let timer: ReturnType<typeof setTimeout> | undefined
    const tell = (change: Partial<Outcome>) => {
      if (!signal.aborted) setOutcome({ attempt, url, ...change })
    }
    const onProgress = (received: number, total: number | null) => tell(total ? { progress: received / total } : {})

    const load = async (): Promise<void> => {
      const generation = getMediaCacheGeneration()
      try {
        await (picture ? pictureObjectUrl : mediaObjectUrl)(url, mime, { priority, signal, onProgress, mostBytes })
        tell({}) // drawn again, it finds the address
      } catch (error) {
        if (signal.aborted) return
        if (error instanceof NoPicture) return tell({ instead: error.instead })
        if (error instanceof LargeFile) return tell({ instead: 'large', bytes: error.bytes })
        if (isAbortError(error)) {
          // Another viewer asked first and left while the download waited for its turn: nothing failed.
          if (generation === getMediaCacheGeneration()) return load()
          return tell({ cancelled: true })
        }
        const delay = mediaRetryDelay(error, retries)
        if (delay === undefined) tell({ error: userErrorText(error), failureKind: classifyMediaError(error) })
        else timer = setTimeout(() => setAttempt({ url, retries: retries + 1 }), delay)
      }
    }
    void load()
    return () => {
      run.abort()
      clearTimeout(timer)
    }
  }, [url, mime, wanted, priority, picture, asked, attempt])

  const now = outcome?.attempt === attempt && outcome.url === url ? outcome : undefined
  return {
    src,
    loading: wanted && now?.error === undefined && !now?.cancelled && !now?.instead,
    instead: url && !src && !wanted && !picture && !isAesgcmUrl(url) ? 'link' : now?.instead,
    bytes: now?.bytes,
    progress: now?.progress,
    error: src ? undefined : now?.error,
    failureKind: src ? undefined : now?.failureKind,
    retry: () => setAttempt({ url, retries: 0 }),
  }
}

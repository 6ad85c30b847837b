import speechModel from '@/assistant/voice/speechModel.json'
import { type Bytes, toHex } from '@/core/bytes'
import { whileBytesArrive } from '@/core/net/whileBytesArrive'

const CACHE = 'tremzor-tre-voice-ru-v1'
/** Before the session gives up by itself, which couldn't say what was missing. */
const SILENCE_MS = 90_000

export interface ModelFile {
  name: string
  /** Below the model's address. */
  path: string
  size: number
  /** Lower-case hex digits; empty until `tools/pinSpeechModel.js` was run. */
  sha256: string
}

/** Nothing is loaded that can't be checked. */
export const isModelPinned = (): boolean => speechModel.files.every(({ sha256 }) => sha256.length === 64)

/** Reads a body that must have exactly this size and digest. */
export async function readModelFile(
  response: Response,
  { size, sha256 }: Pick<ModelFile, 'size' | 'sha256'>,
  onRead: (bytes: number) => void,
): Promise<Bytes> {
  if (!response.ok || !response.body) throw new Error(`no model file: ${response.status}`)
  const bytes = new Uint8Array(size)
  const reader = response.body.getReader()
  let read = 0
  try {
    for (;;) {
      const { done, value } = await reader.read()
      if (done) break
      bytes.set(value, read) // throws when there is more than the listed size
      read += value.length
      onRead(read)
    }
  } catch (error) {
    void reader.cancel().catch(() => {})
    throw error
  }
  if (read < size) throw new Error('a model file is too short')
  if (toHex(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))) !== sha256)
    throw new Error('a model file is not the listed one')
  return bytes
}

const fetchModelFile = (url: string, file: ModelFile, onRead: (bytes: number) => void): Promise<Bytes> =>
  whileBytesArrive(
    async (signal, onProgress) => {
      // The browser's own store would keep the model twice, and a damaged file for good.
      const request = { credentials: 'omit', referrerPolicy: 'no-referrer', cache: 'no-store', signal } as const
      return readModelFile(await fetch(url, request), file, (bytes) => onProgress(bytes, file.size))
    },
    onRead,
    SILENCE_MS,
  )

const openCache = async (): Promise<Cache | undefined> =>
  'caches' in globalThis ? caches.open(CACHE).catch(() => undefined) : undefined

/** Hands over the model's files, from this device when it has them already. Fails unless all of them are right. */
export async function loadVoiceModel(
  write: (name: string, bytes: Bytes) => void,
  onProgress: (loaded: number, total: number) => void,
  { address, files }: { address: string; files: readonly ModelFile[] } = speechModel,
): Promise<void> {
  const cache = await openCache()
  const total = files.reduce((sum, { size }) => sum + size, 0)
  let loaded = 0
  for (const file of files) {
    const url = address + file.path
    const onRead = (bytes: number) => onProgress(loaded + bytes, total)
    const kept = await cache?.match(url).catch(() => undefined)
    let bytes = kept && (await readModelFile(kept, file, onRead).catch(() => undefined))
    if (!bytes) {
      if (kept) await cache?.delete(url).catch(() => {})
      bytes = await fetchModelFile(url, file, onRead)
      await cache?.put(url, new Response(bytes)).catch(() => {})
    }
    write(file.name, bytes)
    loaded += file.size
    onProgress(loaded, total)
  }
}

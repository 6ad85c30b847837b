import { keptDatabase } from '@/core/keptDatabase'
import {
  RECOGNITION_FINGERPRINT_VERSION,
  REFERENCE_SECONDS,
  RECOGNITION_SAMPLE_RATE,
  type RecognitionFingerprint,
} from '@/music/recognition/fingerprint'
import type { RecognizedTrack } from '@/music/recognition/recognitionStatus'

export const MAX_REFERENCE_FINGERPRINTS = 48

/** A song that this account has heard in a cabin. */
export interface ReferenceFingerprintRecord extends RecognizedTrack {
  account: string
  indexedAt: number
  fingerprint: RecognitionFingerprint
}

const isHash = (value: unknown) => Number.isInteger(value) && (value as number) >= 0 && (value as number) <= 0xffffffff
const isText = (value: unknown) => typeof value === 'string'

/** A damaged record must neither stop the search nor the screen that names the song. */
export const isUsableReference = ({ id, title, artist, genre, fingerprint }: ReferenceFingerprintRecord): boolean =>
  [id, title, artist, genre ?? ''].every(isText) &&
  fingerprint?.version === RECOGNITION_FINGERPRINT_VERSION &&
  Array.isArray(fingerprint.values) &&
  fingerprint.values.length > 0 &&
  fingerprint.values.every(isHash)

const openRecognitionDb = keptDatabase('tremzor-tresic-recognition', (database) =>
  database
    .createObjectStore('tracks', { keyPath: ['account', 'id'] })
    .createIndex('account', 'account', { unique: false }),
)

/** Settles once the transaction is through, with what `work` answered. */
async function inTracks<T>(mode: IDBTransactionMode, work: (tracks: IDBObjectStore) => () => T): Promise<T> {
  const database = await openRecognitionDb()
  return new Promise<T>((resolve, reject) => {
    const transaction = database.transaction('tracks', mode)
    const result = work(transaction.objectStore('tracks'))
    transaction.oncomplete = () => resolve(result())
    transaction.onabort = () => reject(transaction.error ?? new Error('fingerprints not stored'))
  })
}

export const loadReferenceFingerprints = (account: string): Promise<ReferenceFingerprintRecord[]> =>
  inTracks('readonly', (tracks) => {
    const request = tracks.index('account').getAll(account) as IDBRequest<ReferenceFingerprintRecord[]>
    return () => request.result
  })

/** Keeps the newest songs of the account. */
export const storeReferenceFingerprint = (record: ReferenceFingerprintRecord): Promise<void> =>
  inTracks('readwrite', (tracks) => {
    tracks.put(record)
    const request = tracks.index('account').getAll(record.account) as IDBRequest<ReferenceFingerprintRecord[]>
    request.onsuccess = () => {
      const newest = request.result.toSorted((a, b) => b.indexedAt - a.indexedAt)
      for (const { account, id } of newest.slice(MAX_REFERENCE_FINGERPRINTS)) tracks.delete([account, id])
    }
    return () => {}
  })

/** The beginning of a song as the fingerprints need it. */
export async function renderRecognitionSamples(buffer: AudioBuffer): Promise<Float32Array<ArrayBuffer>> {
  const seconds = Math.min(buffer.duration, REFERENCE_SECONDS)
  const length = Math.max(1, Math.floor(seconds * RECOGNITION_SAMPLE_RATE))
  const context = new OfflineAudioContext(1, length, RECOGNITION_SAMPLE_RATE)
  const source = new AudioBufferSourceNode(context, { buffer })
  source.connect(context.destination)
  source.start()
  return (await context.startRendering()).getChannelData(0).slice()
}

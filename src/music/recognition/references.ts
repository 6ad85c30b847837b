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

export const loadReferenceFingerprints = async (account: string): Promise<ReferenceFingerprintRecord[]> =>
  (await openRecognitionDb()).getAllFromIndex('tracks', 'account', account)

/** Keeps the newest songs of the account. */
export async function storeReferenceFingerprint(record: ReferenceFingerprintRecord): Promise<void> {
  const { store, done } = (await openRecognitionDb()).transaction('tracks', 'readwrite')
  const replace = async () => {
    await store.put(record)
    const all: ReferenceFingerprintRecord[] = await store.index('account').getAll(record.account)
    const newest = all.toSorted((a, b) => b.indexedAt - a.indexedAt)
    await Promise.all(newest.slice(MAX_REFERENCE_FINGERPRINTS).map(({ account, id }) => store.delete([account, id])))
  }
  await Promise.all([replace(), done])
}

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

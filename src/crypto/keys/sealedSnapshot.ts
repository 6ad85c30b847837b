import { fromBase64, toBase64, type Bytes } from '@/core/bytes'
import { nextTask } from '@/core/nextTask'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { hasDatabase, readFromDatabase, writeToDatabase } from './omemoDatabase'
import { snapshotSeq } from './snapshotFacts'

const FORMAT = 'tremzorchat-omemo-sealed:1'

/** A snapshot as the browser's stores hold it: readable only with the key that this browser keeps for the account. */
export interface SealedOmemoSnapshot {
  format: typeof FORMAT
  /** The snapshot's sequence number, legible without opening it. */
  seq: number
  iv: Bytes
  data: Bytes
}

async function loadSealKey(account: string): Promise<CryptoKey | undefined> {
  const key = hasDatabase() ? await readFromDatabase('sealKeys', account) : undefined
  return key instanceof CryptoKey ? key : undefined
}

/** The key can be used but not read, and never leaves the browser's own storage. */
async function createSealKey(account: string): Promise<CryptoKey> {
  const key = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
  try {
    await writeToDatabase('sealKeys', account, key, 'add')
    return key
  } catch (error) {
    const first = await loadSealKey(account) // another copy was encrypted at the same moment
    if (first) return first
    throw error
  }
}

/** Several times faster than `encode`. No character takes more than three bytes. */
function utf8Of(text: string): Bytes {
  const room = new Uint8Array(text.length * 3)
  return room.subarray(0, new TextEncoder().encodeInto(text, room).written)
}

/** Answers nothing where the browser can't keep an encryption key: its stores then hold no keys at all. */
export async function sealSnapshot(account: string, snapshot: OmemoSnapshot): Promise<SealedOmemoSnapshot | undefined> {
  if (!hasDatabase()) return undefined
  const key = (await loadSealKey(account)) ?? (await createSealKey(account))
  const iv = crypto.getRandomValues(new Uint8Array(12))
  // The keys of a year are megabytes: each pass over them is a task of its own.
  const json = JSON.stringify(snapshot)
  await nextTask()
  const text = utf8Of(json)
  await nextTask()
  const data = new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, text))
  return { format: FORMAT, seq: snapshotSeq(snapshot), iv, data }
}

/** None when the browser lost the key to it: nothing can decrypt it any more. Rejects when it can't tell. */
export async function openSnapshot(account: string, { iv, data }: SealedOmemoSnapshot): Promise<unknown> {
  if (!hasDatabase()) throw new Error('The key of the sealed snapshot is out of reach')
  const key = await loadSealKey(account)
  if (!key) return undefined
  const text = await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, data)
  return JSON.parse(new TextDecoder().decode(text))
}

export const isSealed = (value: unknown): value is SealedOmemoSnapshot =>
  value !== null && typeof value === 'object' && (value as SealedOmemoSnapshot).format === FORMAT

/** The form for a store that takes only text. Base64 needs no escaping, which spares a pass over the data. */
export const sealedToText = ({ iv, data, ...rest }: SealedOmemoSnapshot): string =>
  `${JSON.stringify({ ...rest, iv: toBase64(iv) }).slice(0, -1)},"data":"${toBase64(data)}"}`

/** Reads the text form. Other JSON comes back as it is: it may be an older, unencrypted snapshot. */
export function sealedFromText(text: string): unknown {
  const value: unknown = JSON.parse(text)
  if (!isSealed(value)) return value
  const { iv, data } = value as unknown as { iv: string; data: string }
  return { ...value, iv: fromBase64(iv), data: fromBase64(data) }
}

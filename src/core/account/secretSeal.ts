import { type IDBPDatabase, openDB } from 'idb'
import { type Bytes, concatBytes, fromBase64, toBase64 } from '@/core/bytes'
import { withTimeout } from '@/core/withTimeout'

/**
 * Encrypts secrets for storage on this device, with AES-256-GCM under a key that the browser keeps and never hands out.
 */
const PREFIX = 'sealed:'
const KEY_STORE = 'keys'
const KEY_ID = 'secretSealKey'
/** A browser's database may never answer, and the way to the login form leads through here. */
const PATIENCE_MS = 15_000

/** Keeps a new key, unless another window was faster: both must use the one key. */
async function keepKey(database: IDBPDatabase, fresh: CryptoKey): Promise<CryptoKey> {
  const { store, done } = database.transaction(KEY_STORE, 'readwrite')
  const keep = async () => {
    const other = (await store.get(KEY_ID)) as CryptoKey | undefined
    if (!other) await store.add(fresh, KEY_ID)
    return other ?? fresh
  }
  const [key] = await Promise.all([keep(), done])
  return key
}

async function findKey(createMissing: boolean): Promise<CryptoKey | undefined> {
  const database = await openDB('tremzor-secrets', 1, { upgrade: (fresh) => void fresh.createObjectStore(KEY_STORE) })
  try {
    const key = (await database.get(KEY_STORE, KEY_ID)) as CryptoKey | undefined
    if (key || !createMissing) return key
    const fresh = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
    return await keepKey(database, fresh)
  } finally {
    database.close()
  }
}

const sealKey = (createMissing: boolean) => withTimeout(findKey(createMissing), PATIENCE_MS, 'key storage silent')

export const isSealed = (text: unknown): text is string => typeof text === 'string' && text.startsWith(PREFIX)

export interface SealedBytes {
  iv: Bytes
  data: Bytes
}

/** For whoever stores the parts in a form of his own. Rejects where no key can be kept. */
export async function encryptBytes(bytes: Bytes): Promise<SealedBytes> {
  const key = (await sealKey(true))!
  const iv = crypto.getRandomValues(new Uint8Array(12))
  return { iv, data: new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, bytes)) }
}

/** None when they were encrypted elsewhere or the key is gone. Rejects while no key can be read. */
export async function decryptBytes({ iv, data }: SealedBytes): Promise<Bytes | undefined> {
  const key = await sealKey(false)
  if (!key) return undefined
  try {
    return new Uint8Array(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, data))
  } catch {
    return undefined
  }
}

export const encryptSecret = (secret: string): Promise<SealedBytes> => encryptBytes(new TextEncoder().encode(secret))

export async function decryptSecret(sealed: SealedBytes): Promise<string | undefined> {
  const bytes = await decryptBytes(sealed)
  return bytes && new TextDecoder().decode(bytes)
}

/** The encrypted form of a secret; none where no key can be kept, and the secret must then not be stored. */
export async function sealSecret(secret: string): Promise<string | undefined> {
  try {
    const { iv, data } = await encryptSecret(secret)
    return PREFIX + toBase64(concatBytes(iv, data))
  } catch {
    return undefined
  }
}

function sealedBytes(sealed: string): SealedBytes | undefined {
  try {
    const bytes = fromBase64(sealed.slice(PREFIX.length))
    return { iv: bytes.slice(0, 12), data: bytes.slice(12) }
  } catch {
    return undefined
  }
}

/**
 * The secret in an encrypted text; none when it was encrypted elsewhere or the key is gone. Rejects while no key can be
 * read.
 */
export async function readSecret(sealed: string): Promise<string | undefined> {
  const bytes = sealedBytes(sealed)
  return bytes && decryptSecret(bytes)
}

/** The same for whoever can do without: none also while no key can be read. */
export const openSecret = (sealed: string): Promise<string | undefined> => readSecret(sealed).catch(() => undefined)

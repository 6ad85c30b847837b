import { type Bytes, fromBase64, toBase64 } from '@/core/bytes'
import { gunzipBytes, gzipBytes } from '@/core/gzip'

const KDF = 'pbkdf2-sha256'
const BACKUP_PBKDF2_ITERATIONS = 120_000
const MIN_ITERATIONS = 10_000
const MAX_ITERATIONS = 5_000_000
export const MIN_PASSWORD_LENGTH = 8

/** One encrypted part of a backup file. The key order is that of the file. */
export interface BackupBlock {
  v: 1
  kdf: typeof KDF
  iter: number
  /** Base64, as the next two. */
  salt: string
  iv: string
  ct: string
  gzip: boolean
}

async function deriveKey(password: string, salt: Bytes, iterations: number): Promise<CryptoKey> {
  const secret = await crypto.subtle.importKey('raw', new TextEncoder().encode(password), 'PBKDF2', false, [
    'deriveKey',
  ])
  const derivation = { name: 'PBKDF2', hash: 'SHA-256', salt, iterations }
  return crypto.subtle.deriveKey(derivation, secret, { name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
}

async function compressed(bytes: Bytes): Promise<Bytes | undefined> {
  try {
    return await gzipBytes(bytes)
  } catch {
    return undefined // an older platform: the block is only larger
  }
}

/** Blanks around the password don't count. */
export async function encryptBackupBlock(password: string, bytes: Bytes): Promise<BackupBlock> {
  const secret = password.trim()
  if (secret.length < MIN_PASSWORD_LENGTH) throw new Error('Пароль бэкапа короче 8 символов')
  const zipped = await compressed(bytes)
  const salt = crypto.getRandomValues(new Uint8Array(16))
  const iv = crypto.getRandomValues(new Uint8Array(12))
  const key = await deriveKey(secret, salt, BACKUP_PBKDF2_ITERATIONS)
  const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, zipped ?? bytes)
  return {
    v: 1,
    kdf: KDF,
    iter: BACKUP_PBKDF2_ITERATIONS,
    salt: toBase64(salt),
    iv: toBase64(iv),
    ct: toBase64(new Uint8Array(sealed)),
    gzip: zipped !== undefined,
  }
}

export async function decryptBackupBlock(password: string, block: BackupBlock | undefined): Promise<Bytes> {
  const isKnown = block?.v === 1 && block.kdf === KDF && Number.isFinite(block.iter)
  if (!isKnown || block.iter < MIN_ITERATIONS || block.iter > MAX_ITERATIONS) throw new Error('Не тот формат бэкапа')
  const secret = password.trim()
  if (!secret) throw new Error('Нет пароля')
  try {
    const key = await deriveKey(secret, fromBase64(block.salt), block.iter)
    const algorithm = { name: 'AES-GCM', iv: fromBase64(block.iv) }
    const opened = new Uint8Array(await crypto.subtle.decrypt(algorithm, key, fromBase64(block.ct)))
    return block.gzip ? await gunzipBytes(opened) : opened
  } catch (error) {
    throw new Error('Неверный пароль или файл битый', { cause: error })
  }
}

/** Encrypts a value as JSON. */
export const sealJson = (password: string, value: unknown): Promise<BackupBlock> =>
  encryptBackupBlock(password, new TextEncoder().encode(JSON.stringify(value)))

export async function openJson(password: string, block: BackupBlock | undefined): Promise<unknown> {
  return JSON.parse(new TextDecoder().decode(await decryptBackupBlock(password, block)))
}

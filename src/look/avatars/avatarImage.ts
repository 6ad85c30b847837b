import { type Bytes, fromBase64, toHex } from '@/core/bytes'

/** An avatar is a square PNG within these bounds, wherever it comes from. */
export const AVATAR_MAX_BYTES = 128 * 1024
export const AVATAR_MAX_SIDE = 512
/** Avatars kept for each signed-in account, in memory and on the device. */
export const AVATAR_CACHE_LIMIT = 128

const PNG_BEGINNING = [137, 80, 78, 71, 13, 10, 26, 10]
const PNG_PREFIX = 'data:image/png;base64,'
/** Longer texts aren't even decoded. */
export const AVATAR_MAX_BASE64 = AVATAR_MAX_BYTES * 1.4 + 100

/** What is known of someone's photo. Without a photo the id is empty and the picture null. */
export interface AvatarRecord {
  /** SHA-1 of the PNG's bytes. */
  id: string
  dataUrl: string | null
  /** When it was learnt, in milliseconds. */
  updatedAt: number
}

/** Its message is meant for the user. */
export class AvatarError extends Error {
  override name = 'AvatarError'
}

export const isAvatarJid = (jid: string): boolean => jid.length <= 3071 && /^[^\s/@|]+@[^\s/@|]+$/.test(jid)

export const pngDataUrl = (base64: string): string => PNG_PREFIX + base64
export const pngBase64 = (dataUrl: string): string => dataUrl.slice(PNG_PREFIX.length)

/** The PNG's bytes, if the data URL holds a picture that may be shown as an avatar. */
export function validateAvatarPng(dataUrl: unknown): Bytes | undefined {
  if (typeof dataUrl !== 'string' || dataUrl.length > AVATAR_MAX_BASE64) return undefined
  if (!/^data:image\/png;base64,[A-Za-z\d+/]+={0,2}$/.test(dataUrl)) return undefined
  let bytes: Bytes
  try {
    bytes = fromBase64(pngBase64(dataUrl))
  } catch {
    return undefined
  }
  if (bytes.length < 24 || bytes.length > AVATAR_MAX_BYTES) return undefined
  const header = new DataView(bytes.buffer)
  const isPng = PNG_BEGINNING.every((byte, at) => bytes[at] === byte) && header.getUint32(12) === 0x49484452 // "IHDR"
  const fits = (side: number) => side >= 1 && side <= AVATAR_MAX_SIDE
  return isPng && fits(header.getUint32(16)) && fits(header.getUint32(20)) ? bytes : undefined
}

/** 40 lower-case digits. */
export const sha1Hex = async (bytes: Bytes): Promise<string> =>
  toHex(new Uint8Array(await crypto.subtle.digest('SHA-1', bytes)))

/** A record as it may come from a store; whether its id belongs to the picture is for the caller to check. */
export function normalizeAvatarRecord(value: unknown): AvatarRecord | undefined {
  if (!value || typeof value !== 'object') return undefined
  const { id, dataUrl, updatedAt } = value as Partial<AvatarRecord>
  if (typeof updatedAt !== 'number' || !Number.isSafeInteger(updatedAt) || updatedAt < 0) return undefined
  if (dataUrl === null && id === '') return { id, dataUrl, updatedAt }
  const isPhoto = typeof id === 'string' && /^[\da-f]{40}$/.test(id) && validateAvatarPng(dataUrl)
  return isPhoto ? { id, dataUrl: dataUrl!, updatedAt } : undefined
}

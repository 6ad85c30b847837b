import { concatBytes, toBase64, toHex, type Bytes } from '@/core/bytes'
import { bareJid } from '@/core/jid'

const KEY_LENGTH = 16
const TAG_LENGTH = 16

interface SealedPayload {
  /** What every device gets wrapped: the 16-byte key and the 16-byte authentication tag. */
  keyAndTag: Bytes
  iv: Bytes
  /** The ciphertext without its tag. */
  payload: Bytes
}

export async function sealOmemoPayload(text: string): Promise<SealedPayload> {
  const key = crypto.getRandomValues(new Uint8Array(KEY_LENGTH))
  const iv = crypto.getRandomValues(new Uint8Array(12))
  const aes = await crypto.subtle.importKey('raw', key, 'AES-GCM', false, ['encrypt'])
  const sealed = new Uint8Array(
    await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, aes, new TextEncoder().encode(text)),
  )
  const end = sealed.length - TAG_LENGTH
  if (end < 0) throw new Error('AES-GCM sealed too short')
  return { keyAndTag: concatBytes(key, sealed.subarray(end)), iv, payload: sealed.slice(0, end) }
}

/** Decrypts a payload. Some clients leave the tag at the payload's end and wrap the bare key. */
export async function decryptOmemoPayload(keyMaterial: Bytes, iv: Bytes, payload: Bytes): Promise<string> {
  if (keyMaterial.length < KEY_LENGTH) throw new Error(`OMEMO AES key too short: ${keyMaterial.length}`)
  const tag = keyMaterial.length < KEY_LENGTH + TAG_LENGTH ? new Uint8Array() : keyMaterial.subarray(KEY_LENGTH)
  const aes = await crypto.subtle.importKey('raw', keyMaterial.slice(0, KEY_LENGTH), 'AES-GCM', false, ['decrypt'])
  const opened = await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, aes, concatBytes(payload, tag))
  return trimBlanks(new TextDecoder().decode(opened))
}

/** Trims spaces and tabs only. Not by a pattern, which would take for ever on a long run of blanks. */
function trimBlanks(text: string): string {
  const isBlank = (at: number) => text[at] === ' ' || text[at] === '\t'
  let start = 0
  let end = text.length
  while (start < end && isBlank(start)) start++
  while (end > start && isBlank(end - 1)) end--
  return text.slice(start, end)
}

interface PayloadContext {
  sender: string
  senderDevice: number
  /** The peer, or the room of a group message. */
  destination: string
  group: boolean
}

/** Where the worker keeps a message's payload key. Another sender or chat gives another address. */
export async function payloadCacheAddress(context: PayloadContext, ivB64: string, payloadB64: string): Promise<string> {
  const { senderDevice, group } = context
  const sender = bareJid(context.sender)
  const destination = bareJid(context.destination)
  if (!sender || !destination || !Number.isSafeInteger(senderDevice) || senderDevice < 1)
    throw new Error('Invalid authenticated payload context')
  const chat = group ? 'group' : 'direct'
  const parts = ['tremzor-payload-v2', sender, senderDevice, chat, destination, ivB64, payloadB64]
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(JSON.stringify(parts)))
  return `v2:${toHex(new Uint8Array(digest))}`
}

/** The three parts of an encrypted payload in base64. */
export const payloadTexts = ({ keyAndTag, iv, payload }: SealedPayload) => ({
  keyB64: toBase64(keyAndTag),
  ivB64: toBase64(iv),
  payloadB64: toBase64(payload),
})

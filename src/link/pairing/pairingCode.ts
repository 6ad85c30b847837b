import { type Bytes, toBase64Url } from '@/core/bytes'
import { referenceNow } from '@/core/window/referenceClock'
import { isLinkDeviceNumber, randomBytes } from '@/link/device/deviceNumber'
import { awaitPair } from '@/link/pairing/awaitedPairs'
import { compactJson, deriveLinkPair, type LinkParty } from '@/link/pairing/derivePair'
import { linkPairScope } from '@/link/pairing/pairScope'
import { awaitReferenceClock, storeLinkPair } from '@/link/pairing/pairStore'
import { decodeBase64UrlStrict, decodeUtf8Strict } from '@/link/strictBase64Url'

/*
 * A code links two devices, each with its own half of the pair. Making one links this device at once; the contact's is
 * linked when he accepts it. Whoever sees the code in its ten minutes could take his place, so it goes from hand to hand.
 */

const PREFIX = 'tre-link-1.'
const LINK_CODE_TTL_MS = 10 * 60_000
const MAX_LENGTH = 1536
/** Blanks around what somebody pasted. */
const PASTED_BLANKS = 16
const CLOCK_TOLERANCE_MS = 60_000
const SEED_BYTES = 32

/** Links this device with the contact's, and answers the code for that one. Rejects with a sentence for the user. */
export async function createLinkCode(own: string, number: string, peer: string, peerNumber: string): Promise<string> {
  const scope = linkPairScope(own, number, peer)
  if (!scope || !isLinkDeviceNumber(peerNumber)) throw new Error('Проверьте контакт и номер его устройства')
  await awaitReferenceClock()
  const sender: LinkParty = [own, number]
  const receiver: LinkParty = [peer, peerNumber]
  const expiresAt = referenceNow() + LINK_CODE_TTL_MS
  const seed = randomBytes(SEED_BYTES)
  try {
    const code = PREFIX + toBase64Url(compactJson(sender, receiver, expiresAt, toBase64Url(seed)))
    if (code.length > MAX_LENGTH) throw new Error('Слишком длинные адреса для кода Линка')
    const pair = await deriveLinkPair(seed, sender, receiver, expiresAt, sender)
    await storeLinkPair(scope, pair)
    awaitPair(pair)
    return code
  } finally {
    seed.fill(0)
  }
}

interface ParsedCode {
  sender: LinkParty
  receiver: LinkParty
  expiresAt: number
  seed: Bytes
}

function readCode(code: string, [own, number]: LinkParty, peer: string): ParsedCode | null {
  const value: unknown = JSON.parse(decodeUtf8Strict(decodeBase64UrlStrict(code.slice(PREFIX.length), MAX_LENGTH)))
  if (!Array.isArray(value) || value.length !== 4) return null
  const [sender, receiver, expiresAt, seedText] = value as unknown[]
  if (!isParty(sender) || sender[0] !== peer || !isLinkDeviceNumber(sender[1])) return null
  if (!isParty(receiver) || receiver[0] !== own || receiver[1] !== number) return null
  if (!Number.isSafeInteger(expiresAt) || typeof seedText !== 'string') return null
  const left = Number(expiresAt) - referenceNow()
  if (left <= 0 || left > LINK_CODE_TTL_MS + CLOCK_TOLERANCE_MS) return null
  const seed = decodeBase64UrlStrict(seedText, SEED_BYTES)
  return seed.length === SEED_BYTES ? { sender, receiver, expiresAt: Number(expiresAt), seed } : null
}

const isParty = (value: unknown): value is LinkParty =>
  Array.isArray(value) && value.length === 2 && value.every((part) => typeof part === 'string')

/** The code in what was copied from a chat: with the words before it, or the time right behind it. */
export const codeIn = (pasted: string): string =>
  /tre-link-1\.[\w-]+?(?=\d?\d:\d\d|[^\w-]|$)/.exec(pasted)?.[0] ?? pasted

/** Throws a sentence for the user unless the code is for this device, from the contact whom he picked, and fresh. */
export function parseLinkCode(code: string, own: string, number: string, peer: string): ParsedCode {
  if (!code.startsWith(PREFIX) || code.length > MAX_LENGTH) throw new Error('Недействительный код Линка')
  try {
    const parsed = readCode(code, [own, number], peer)
    if (parsed) return parsed
  } catch {
    // not one of our codes: the same sentence
  }
  throw new Error('Код Линка просрочен или предназначен для другого устройства')
}

/** Links this device with the one that made the code. Rejects with a sentence for the user. */
export async function acceptLinkCode(own: string, number: string, peer: string, code: string): Promise<void> {
  const scope = linkPairScope(own, number, peer)
  if (!scope) throw new Error('Проверьте контакт и номер своего устройства')
  if (code.length > MAX_LENGTH + PASTED_BLANKS) throw new Error('Недействительный код Линка')
  await awaitReferenceClock()
  const { sender, receiver, expiresAt, seed } = parseLinkCode(code.trim(), own, number, peer)
  try {
    await storeLinkPair(scope, await deriveLinkPair(seed, sender, receiver, expiresAt, receiver))
  } finally {
    seed.fill(0)
  }
}

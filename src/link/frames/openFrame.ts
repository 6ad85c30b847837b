import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { referenceNow } from '@/core/window/referenceClock'
import { buildLinkElement, LINK_CLOCK_WINDOW_MS, type LinkPacket, parseLinkElement } from '@/link/frames/packet'
import { isFrameId, PAIRED_LINK_NS } from '@/link/frames/pairedMessage'
import { releaseInOrder } from '@/link/frames/releaseInOrder'
import { IV_BYTES, MAX_FRAME_BYTES, pairedLinkAad } from '@/link/frames/sealFrame'
import { notePairAnswered } from '@/link/pairing/awaitedPairs'
import { cachedPair, cacheLinkPair, type PairedDevice, samePair } from '@/link/pairing/pairCache'
import { isLinkAddress, linkPairScope } from '@/link/pairing/pairScope'
import { awaitReferenceClock, type LinkPair, readLinkPairRecord, updateLinkPairRecord } from '@/link/pairing/pairStore'
import { decodeBase64UrlStrict, decodeUtf8Strict } from '@/link/strictBase64Url'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

const TAG_BYTES = 16
/** Ids of opened frames that a pair remembers. As long as these are all fresh, nothing more comes in. */
const MAX_SEEN = 512

/** The pair that a rebuilt message was opened with. */
const openedWith = new WeakMap<Element, { scope: string; pair: PairedDevice }>()

/** None once the pair was broken or made anew. */
export function pairOfOpenedLinkFrame(message: Element): PairedDevice | null {
  const opened = openedWith.get(message)
  return opened && samePair(cachedPair(opened.scope), opened.pair) ? opened.pair : null
}

interface Frame {
  id: string
  from: string
  to: string
  sealed: Element
}

/** The frame in a message for this device; none when anything of its addressing is wrong. */
function frameFor(message: Element, localJid: string): Frame | null {
  const { id, type, from = '', to } = message.attrs
  const [sealed, ...more] = message.getChildren('paired-link', PAIRED_LINK_NS)
  const frameTo = sealed?.attrs.to ?? ''
  if (type !== 'chat' || !isFrameId(id) || !sealed || more.length) return null
  if (!isLinkAddress(from, true) || !isLinkAddress(localJid, true) || !isLinkAddress(frameTo)) return null
  const forUs = frameTo === localJid || frameTo === bareJid(localJid)
  return forUs && (to === frameTo || to === localJid) ? { id, from, to: frameTo, sealed } : null
}

function readPlain(text: string, pair: LinkPair): LinkPacket | null {
  const value: unknown = JSON.parse(text)
  if (!Array.isArray(value) || value.length !== 6) return null
  const [action, sid, id, kind, ts, body] = value as unknown[]
  const typed = [action, sid, kind, body].every((part) => typeof part === 'string') && Number.isSafeInteger(ts)
  return typed && id === pair.peerId ? ({ action, sid, id, kind, ts, body } as LinkPacket) : null
}

/** The packet's plain element, if its rules hold now. */
function freshElement(packet: LinkPacket): Element | null {
  const now = referenceNow()
  const element = buildLinkElement(packet)
  if (parseLinkElement(element, now)) return element
  const late = packet.ts - now
  if (packet.ts > 0 && Math.abs(late) > LINK_CLOCK_WINDOW_MS)
    log.warn('xmpp', 'Link packet outside time window', { differenceSeconds: Math.round(late / 1000) })
  return null
}

interface Arrival {
  id: string
  ts: number
  fingerprint: string
}

/** Notes frames as seen, and answers which of them were new. None is when the pair changed meanwhile. */
async function noteSeen(scope: string, arrivals: readonly Arrival[]): Promise<Set<Arrival>> {
  const taken = new Set<Arrival>()
  const stored = await updateLinkPairRecord(scope, (record) => {
    const now = referenceNow()
    const seen = record.pair?.seen.filter(([, until]) => until >= now) ?? []
    const known = new Set(seen.map(([id]) => id))
    for (const arrival of arrivals) {
      const { id, ts, fingerprint } = arrival
      const isFresh = fingerprint === record.pair?.fingerprint && Math.abs(ts - now) <= LINK_CLOCK_WINDOW_MS
      if (!isFresh || known.has(id) || seen.length >= MAX_SEEN) continue
      taken.add(arrival)
      known.add(id)
      seen.push([id, ts + 2 * LINK_CLOCK_WINDOW_MS])
    }
    return record.pair && taken.size ? { ...record, pair: { ...record.pair, seen } } : undefined
  })
  return stored ? taken : new Set()
}

/** By scope: frames that wait while those before them are written. A burst of candidates costs few transactions. */
const waiting = new Map<string, { arrivals: Arrival[]; taken: Promise<Set<Arrival>> }>()
let lastWrite: Promise<unknown> = Promise.resolve()

async function takeOnce(scope: string, arrival: Arrival): Promise<boolean> {
  let next = waiting.get(scope)
  if (!next) {
    const arrivals: Arrival[] = []
    const taken = lastWrite.then(() => {
      waiting.delete(scope)
      return noteSeen(scope, arrivals)
    })
    lastWrite = taken.catch(() => {})
    next = { arrivals, taken }
    waiting.set(scope, next)
  }
  next.arrivals.push(arrival)
  return (await next.taken).has(arrival)
}

async function open(message: Element, localJid: string, number: string): Promise<Element | null> {
  const frame = frameFor(message, localJid)
  const scope = frame && linkPairScope(bareJid(localJid), number, bareJid(frame.from))
  if (!scope) return null
  const iv = decodeBase64UrlStrict(frame.sealed.attrs.iv ?? '', IV_BYTES)
  const sealed = decodeBase64UrlStrict(frame.sealed.text(), MAX_FRAME_BYTES + TAG_BYTES)
  if (iv.length !== IV_BYTES || sealed.length <= TAG_BYTES) return null
  const pair = (await readLinkPairRecord(scope))?.pair
  if (!pair) return null
  const additionalData = pairedLinkAad(frame.id, frame.from, frame.to, pair.peerId, number)
  const plain = await crypto.subtle.decrypt({ name: 'AES-GCM', iv, additionalData }, pair.incoming, sealed)
  const packet = readPlain(decodeUtf8Strict(plain), pair)
  if (!packet) return null
  await awaitReferenceClock()
  const element = freshElement(packet)
  if (!element || !(await takeOnce(scope, { id: frame.id, ts: packet.ts, fingerprint: pair.fingerprint }))) return null
  cacheLinkPair(scope, pair)
  notePairAnswered(pair)
  const rebuilt = xml('message', { id: frame.id, from: frame.from, to: frame.to, type: 'chat' }, element)
  openedWith.set(rebuilt, { scope, pair: cachedPair(scope)! })
  return rebuilt
}

const inOrder = releaseInOrder()

/**
 * Decrypts a message that brings a Link packet, and answers one with the plain packet; null for whatever is damaged,
 * late, repeated or not from this device's pair. In the order in which they came: a candidate must not overtake its
 * offer.
 */
export const openLinkFrame = (message: Element, localJid: string, number: string): Promise<Element | null> =>
  inOrder(open(message, localJid, number).catch(() => null))

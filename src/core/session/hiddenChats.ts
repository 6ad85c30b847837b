import { keptItems } from '@/core/decisionCopy'
import { bareJid, isCabinRoom, sameBareJid } from '@/core/jid'
import { parseJson, recordOf } from '@/core/json'
import { isServerTimeKnown } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import type { Contact } from '@/core/session/contact'
import type { Way } from '@/core/session/deletedHere'
import { messageIds } from '@/core/session/messageIndex'

/** Keeps a removed one-to-one chat away until something new is said in it. */
interface HiddenChatMarker {
  /** Archived messages after this time bring the chat back. */
  at: number
  /** `at` comes from this device's clock, which may be behind the server's. */
  dev?: true
  /** Live messages that were already there, in earlier versions: now `deletedHere` knows them. */
  ids?: string[]
}

const STORAGE_PREFIX = 'tremzor.noReturn.v1:'
const MAX_PEERS = 500
const CLOCK_GRACE_MS = 60_000

type Markers = Readonly<Record<string, HiddenChatMarker>>

let cached: { account: string; markers: Markers } | undefined
if (typeof window !== 'undefined')
  window.addEventListener('storage', ({ key }) => {
    if (!key || key.startsWith(STORAGE_PREFIX)) cached = undefined // another tab's removed chats stay away, too
  })

/** The archive is read after `decisionsRestored`, or it would bring back what was removed last. */
const items = keptItems('tremzor.noReturn', STORAGE_PREFIX, () => {
  cached = undefined
})

function readMarker(value: unknown): HiddenChatMarker | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? { at: value, dev: true } : undefined
  const { at, dev, ids } = recordOf(value)
  if (typeof at !== 'number' || !Number.isFinite(at)) return undefined
  const texts = Array.isArray(ids) ? ids.filter((id): id is string => typeof id === 'string') : []
  return { at, ...(dev === true && { dev }), ...(texts.length > 0 && { ids: texts }) }
}

function load(account: string): Markers {
  if (cached?.account === account) return cached.markers
  const entries = Object.entries(recordOf(parseJson(items.read(STORAGE_PREFIX + account) ?? '')))
  const markers = Object.fromEntries(
    entries.flatMap(([peer, value]) => {
      const marker = readMarker(value)
      return marker ? [[peer, marker]] : []
    }),
  )
  cached = { account, markers }
  return markers
}

function save(account: string, markers: Markers) {
  cached = { account, markers }
  const entries = Object.entries(markers)
  const latest =
    entries.length > MAX_PEERS ? entries.toSorted(([, a], [, b]) => b.at - a.at).slice(0, MAX_PEERS) : entries
  items.write(STORAGE_PREFIX + account, JSON.stringify(Object.fromEntries(latest)))
}

export function hiddenChatMarker(account: string | null, jid: string): HiddenChatMarker | undefined {
  const markers = account ? load(bareJid(account)) : {}
  const peer = bareJid(jid)
  return Object.hasOwn(markers, peer) ? markers[peer] : undefined
}

export function hideChat(account: string, jid: string, marker: HiddenChatMarker): void {
  const owner = bareJid(account)
  save(owner, { ...load(owner), [bareJid(jid)]: marker })
}

export function unhideChat(account: string | null, jid: string): void {
  if (!account || !hiddenChatMarker(account, jid)) return
  const owner = bareJid(account)
  const { [bareJid(jid)]: _, ...others } = load(owner)
  save(owner, others)
}

/** Only a one-to-one chat with someone else can stay hidden. */
export function isHideableChat(
  account: string | null,
  jid: string,
  contactOrKind?: Pick<Contact, 'kind' | 'mucNick'> | Contact['kind'],
): boolean {
  const contact = typeof contactOrKind === 'string' ? { kind: contactOrKind } : contactOrKind
  const oneToOne = (contact?.kind ?? 'chat') === 'chat' && !contact?.mucNick
  return jid.includes('@') && oneToOne && !isCabinRoom(jid) && !sameBareJid(account, jid)
}

export function buildHiddenChatMarker(
  messages: readonly ChatMessage[],
  now: number,
  useCurrentTime: boolean,
): HiddenChatMarker {
  const archivedTimes = messages.filter((m) => m.fromArchive && Number.isFinite(m.ts)).map((m) => m.ts)
  const newest = archivedTimes.reduce<number | undefined>((a, b) => (a === undefined || b > a ? b : a), undefined)
  return newest === undefined || (useCurrentTime && now > newest)
    ? { at: now, ...(!isServerTimeKnown() && { dev: true }) }
    : { at: newest }
}

/** Whether a copy may show in a chat that was removed. The first that is new brings the chat back. */
export function passesHiddenChat(account: string, peer: string, message: ChatMessage, way: Way): boolean {
  const marker = way === 'live' || way === 'archive' ? hiddenChatMarker(account, peer) : undefined
  if (!marker) return true
  const isNews = !message.mine && (way === 'live' || isAfter(marker, message))
  if (isNews) unhideChat(account, peer)
  return isNews
}

function isAfter(marker: HiddenChatMarker, message: ChatMessage): boolean {
  if (messageIds(message).some((id) => marker.ids?.includes(id))) return false
  // An archive tells whole seconds; what a message has beyond them differs from one reading to the next.
  const restOfSecond = 999 - (marker.at % 1000)
  const limit = marker.at + (marker.dev ? CLOCK_GRACE_MS : restOfSecond)
  return Number.isFinite(message.ts) && message.ts > limit
}

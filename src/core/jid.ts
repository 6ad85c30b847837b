import { withoutEnd } from '@/core/withoutEnd'

/**
 * The JID without its resource, in lower case. Every JID that is a key or is compared goes through here first. So a mere
 * host named "constructor", which every record seems to have an entry for, gets the dot that ends a full host name.
 */
export function bareJid(jid: string | null | undefined): string {
  if (!jid) return ''
  const slash = jid.indexOf('/')
  const bare = (slash < 0 ? jid : jid.slice(0, slash)).toLowerCase()
  return bare in Object.prototype ? `${bare}.` : bare
}

export function sameBareJid(a: string | null | undefined, b: string | null | undefined): boolean {
  return Boolean(a) && Boolean(b) && bareJid(a) === bareJid(b)
}

/** Host names compare trimmed, in lower case and without one trailing dot. */
export function normalizeHost(host: string): string {
  return host.trim().toLowerCase().replace(/\.$/, '')
}

/** The domain of a full user address; none for a plain name. */
export function jidDomain(jid: string | null | undefined): string | undefined {
  const address = (jid ?? '').trim().split('/', 1)[0]!
  const at = address.lastIndexOf('@')
  return at < 0 ? undefined : normalizeHost(address.slice(at + 1))
}

/** The part before "@", or the whole bare JID when it has none. */
export function localPart(jid: string): string {
  const bare = bareJid(jid)
  const at = bare.indexOf('@')
  return at > 0 ? bare.slice(0, at) : bare
}

/** What follows the first "/": a device of a person, or the nick in a room. */
export function jidResource(jid: string | null | undefined): string {
  const slash = (jid ?? '').indexOf('/')
  return slash < 0 ? '' : jid!.slice(slash + 1)
}

/** A full or bare address, as far as its form can tell. In rooms a nick may hold blanks: "anna 2" came second. */
export const isJidShaped = (jid: unknown): jid is string =>
  typeof jid === 'string' && jid.length <= 3071 && /^[^\s/@]+@[^\s/@]+(\/\S+( +\S+)*)?$/.test(jid)

/** Key of the conversation between two parties, the same whichever is named first. Stored data depends on its form. */
export function conversationKey(a: string, b: string): string {
  return [bareJid(a), bareJid(b)].toSorted().join('|')
}

/** The other one of a conversation; in the chat with oneself, the account. */
export const peerOfKey = (account: string, key: string): string =>
  key.split('|').find((party) => party !== bareJid(account)) ?? bareJid(account)

/** Whether the key is of a conversation of the account. */
export function isChatOf(account: string, key: string): boolean {
  const parties = key.split('|')
  return parties.length === 2 && parties.includes(account)
}

/** Local parts of cabins, the group voice rooms, begin with this. */
export const CABIN_ROOM_PREFIX = 'music-'
/** How many people can talk in one cabin. */
export const CABIN_VOICE_LIMIT = 10

/** Whether the address looks like a room's: the domain is one of a group chat service. */
export function isLikelyMucJid(jid: string | null | undefined): boolean {
  const bare = bareJid(jid)
  const domain = bare.slice(bare.lastIndexOf('@') + 1)
  return domain.startsWith('muc.') || domain.includes('conference') || domain.includes('groups.')
}

/** People choose their own names: one that begins like a cabin's makes nobody a cabin. */
export const isCabinRoom = (jid: string | null | undefined): boolean =>
  bareJid(jid).startsWith(CABIN_ROOM_PREFIX) && isLikelyMucJid(jid)

const LONGEST_ROOM_NAME = 40

/** Anybody in a group can give it a name, and to look at each sign of a megabyte takes seconds. */
const LOOKED_AT = 1000

/** A name as everybody types it: not every keyboard asks for the coloured picture of a sign. */
const asTyped = (name: string): string => name.toLowerCase().normalize().replaceAll('\uFE0F', '')

/** The signs of a name like "❤️❤️" or "Οικογένεια", each by its number in four places; none of mere punctuation. */
const numbersOfSigns = (name: string): string =>
  Array.from(
    asTyped(name)
      .replace(/[\p{P}\p{Z}\p{C}\p{ASCII}]+/gu, '-')
      .replace(/^-|-$/g, ''),
  )
    .slice(0, LONGEST_ROOM_NAME)
    .map((sign) => sign.codePointAt(0)!.toString(36).padStart(4, '0'))
    .join('')

/**
 * The local part that a group of this name gets: whoever types the name again is led to the same one. Names that differ
 * only by a sign share it.
 */
export function localPartOf(title: string): string {
  const name = title.slice(0, LOOKED_AT)
  const words = name
    .toLowerCase()
    .replace(/[^a-z0-9а-яё_-]+/g, '-')
    .replace(/^-+/, '')
  const local = withoutEnd(words, '-').slice(0, LONGEST_ROOM_NAME)
  // A name like a cabin's would make the group one.
  if (local.startsWith(CABIN_ROOM_PREFIX)) return `group-${local}`
  return local || `room-${numbersOfSigns(name) || Date.now().toString(36)}`
}

/** The one that a group gets where another one has that already, as "Семья 🎂" beside "Семья". */
export function exactLocalPartOf(title: string): string {
  // A room that is known by its address alone has "моя-семья" for a name.
  const signs = Array.from(
    asTyped(title.slice(0, LOOKED_AT))
      .trim()
      .replace(/[\s-]+/g, '-'),
  )
  const sum = signs.reduce((before, sign) => (before * 1_000_003 + sign.codePointAt(0)!) % 4_294_967_291, 0)
  return `${localPartOf(title)}-${sum.toString(36)}`
}

/** Whether typing this title leads to the room. */
export const isTitleOf = (title: string, room: string): boolean =>
  [localPartOf(title), exactLocalPartOf(title)].includes(localPart(room))

/** What the room's address tells of a title: "Семья" of "Семья 🎂", where the two share it. */
export const titleByAddress = (title: string, room: string): string =>
  localPart(room) === exactLocalPartOf(title) ? title : title.replace(/[^a-zа-яё\d_-]+/gi, ' ').trim() || title

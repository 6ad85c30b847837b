import { type Contact, isRoom } from '@/core/session/contact'

/** What is kept of one chat on this device: what the user decided about it, and how far it was read. */
export interface ChatPrefEntry {
  /** Milliseconds, like all times here. */
  lastTs?: number
  /** For a page that doesn't have the texts yet; `unreadToId` names the newest of those that it speaks of. */
  unread?: number
  unreadToId?: string
  /** The last text of somebody else that was read. */
  readUpToId?: string
  readUpToTs?: number
  /** Where something took the user past texts that he hasn't seen, as his own answer does: there he reads on. */
  leftAtId?: string
  leftAtTs?: number
  /** The newest text then. */
  leftNewestId?: string
  /** When the user entered this group here, or when this account came to the device: the past is no news. */
  since?: number
  /** The newest own message that the peer has seen. */
  peerReadUpToTs?: number
  /** Missing means the default: rooms are pinned, people aren't. */
  pinned?: boolean
  /** When it was pinned; newer pins come first. */
  pinOrder?: number
  /** −1 means for ever. */
  muteUntil?: number
  nickname?: string
  /** What stands for the picture behind it, null for none; in earlier versions the picture as a data address. */
  wallpaper?: string | null
  archived?: true
  /** It was opened from the list since it is in the archive: what was begun there keeps it in sight. */
  openedFromList?: true
  /** The user has written to this person; false once he removed him from his contacts. */
  wroteTo?: boolean
  /** A group that its owner ended: whoever entered it again would make an empty one of that name. */
  ended?: true
  /** A room that stays when nobody is in it, until its owner ends it. */
  lasting?: true
}

/**
 * Which value counts where. Other devices learn only how far one has read, by the way of `displayedSync.ts`.
 *
 * | Where                          | `reading`                                  | All others                    |
 * | ------------------------------ | ------------------------------------------ | ----------------------------- |
 * | another account on this device | has its own (`readStates.ts`)              | the same one                  |
 * | another tab                    | what its own messages told it              | the one that was changed last |
 * | after the browser was killed   | that of the newer copy (`decisionCopy.ts`) | likewise                      |
 */
interface Kept {
  is: 'number' | 'string' | 'boolean'
  /** A muted chat mustn't ring after a crash: it is written twice. */
  decided?: true
  /** It follows from an account's messages, and is that account's. The rest is the device's. */
  reading?: true
  /** A time in the past: one that lies ahead would hide news until then. */
  rises?: true
}

const FIELDS: Readonly<Record<keyof ChatPrefEntry, Kept>> = {
  lastTs: { is: 'number', reading: true, rises: true },
  unread: { is: 'number', reading: true },
  unreadToId: { is: 'string', reading: true },
  readUpToId: { is: 'string', reading: true },
  readUpToTs: { is: 'number', reading: true, rises: true },
  leftAtId: { is: 'string', reading: true },
  leftAtTs: { is: 'number', reading: true },
  leftNewestId: { is: 'string', reading: true },
  since: { is: 'number', decided: true, reading: true, rises: true },
  peerReadUpToTs: { is: 'number', reading: true, rises: true },
  pinned: { is: 'boolean', decided: true },
  pinOrder: { is: 'number', decided: true },
  muteUntil: { is: 'number', decided: true },
  nickname: { is: 'string', decided: true },
  wallpaper: { is: 'string', decided: true },
  archived: { is: 'boolean', decided: true },
  openedFromList: { is: 'boolean' },
  wroteTo: { is: 'boolean', decided: true, reading: true },
  ended: { is: 'boolean' },
  lasting: { is: 'boolean' },
}
const NAMES = Object.keys(FIELDS) as (keyof ChatPrefEntry)[]

export const isDecided = (name: keyof ChatPrefEntry): boolean => FIELDS[name].decided === true
export const isOfReading = (name: string): boolean =>
  Object.hasOwn(FIELDS, name) && FIELDS[name as keyof ChatPrefEntry].reading === true

/** Every field, also what isn't set: a sound that was switched on again stays on. */
export function copiedEntry(entry: ChatPrefEntry): ChatPrefEntry {
  // The pictures that earlier versions had there are too large for a copy.
  const isCopied = (name: keyof ChatPrefEntry) => name !== 'wallpaper' || !entry.wallpaper?.startsWith('data:')
  return Object.fromEntries(NAMES.filter(isCopied).map((name) => [name, entry[name]]))
}

/** A stored entry without the fields that hold something else than they should. */
export const soundEntry = (stored: object): ChatPrefEntry =>
  Object.fromEntries(
    Object.entries(stored).filter(
      ([name, value]) => !Object.hasOwn(FIELDS, name) || typeof value === FIELDS[name as keyof ChatPrefEntry].is,
    ),
  )

/** What a server's whole seconds and a device's clock may differ by. */
const NEARLY_NOW_MS = 60_000

/** Times from a fast clock or a forged date come down to the present. The same entry when there are none. */
export function withoutFuture(entry: ChatPrefEntry, now: number): ChatPrefEntry {
  const ahead = NAMES.filter((name) => FIELDS[name].rises && Number(entry[name] ?? 0) > now + NEARLY_NOW_MS)
  return ahead.length > 0 ? { ...entry, ...Object.fromEntries(ahead.map((name) => [name, now])) } : entry
}

export interface ChatFolder {
  id: string
  name: string
  jids: string[]
  order: number
}

const HOUR = 3_600_000

/** The choices of the mute menu, in milliseconds. */
export const MUTE_PRESETS = [
  { label: '1 час', ms: HOUR },
  { label: '8 часов', ms: 8 * HOUR },
  { label: '1 день', ms: 24 * HOUR },
  { label: 'Навсегда', ms: -1 },
] as const

export const isChatPinned = (entry: ChatPrefEntry, kind: Contact['kind']): boolean => entry.pinned ?? isRoom({ kind })

export function isChatMuted({ muteUntil }: ChatPrefEntry, now = Date.now()): boolean {
  if (muteUntil === undefined || !Number.isFinite(muteUntil)) return false
  return muteUntil === -1 || muteUntil === 0 || now < muteUntil
}

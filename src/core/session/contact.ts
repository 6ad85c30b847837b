import { isCabinRoom } from '@/core/jid'

export type ChatKind = 'chat' | 'group' | 'channel'

export interface MucMember {
  jid: string
  nick?: string
  affiliation: string
}

/**
 * Why the user isn't in a room that he wants to be in. "missing": the server has none of that name, because its owner
 * ended it meanwhile, or because the server lost a day.
 */
export type RoomAbsence =
  | 'removed'
  | 'banned'
  | 'members-only'
  | 'password'
  | 'nick-taken'
  | 'gone'
  | 'ended'
  | 'missing'

export interface TroubledVoiceLink {
  nick: string
  state: 'connecting' | 'reconnecting' | 'failed'
}

/** One chat partner or room. A missing field means that the value isn't known. */
export interface Contact {
  /** Bare JID, the key. */
  jid: string
  name: string
  /** Missing means a one-to-one chat. */
  kind?: ChatKind | 'cabin'
  /** Only entries that came from the roster have one. */
  subscription?: string
  circles?: string[]
  /** Online devices as full JIDs, the best one for a call first; for a room, room/nick of each present occupant. */
  resources?: string[]
  status?: 'online' | 'offline'
  unread?: number
  lastTs?: number
  lastPreview?: string
  avatarUrl?: string
  profileLevel?: number
  chatState?: string
  chatStateAt?: number
  mamLoaded?: boolean
  mamComplete?: boolean
  mamFirstId?: string
  /** Where the last page that was read begins: the next one ends before it. */
  mamFirstPlace?: number
  mucNick?: string
  /** Chosen when this account created the room. */
  mucRole?: 'group' | 'channel'
  mucJoined?: boolean
  /** Until the next join that succeeds, or the next connection. */
  mucAbsence?: RoomAbsence
  mucOccupants?: string[]
  /** Real bare JIDs by nick, where the room reveals them. */
  mucOccupantJids?: Record<string, string>
  mucOccupantColors?: Record<string, string>
  mucMembers?: MucMember[]
  callNicks?: string[]
  callPreparingNicks?: string[]
  callVoicePairs?: Record<string, TroubledVoiceLink[]>
  subject?: string
}

/** What the chat list shows. */
export type Chat = Contact & { kind?: ChatKind }

export const isChat = (contact: Contact): contact is Chat => contact.kind !== 'cabin'

/** What a contact is as a chat: a cabin's messages are those of a group. */
export const chatKindOf = ({ kind }: Pick<Contact, 'kind'>): ChatKind | undefined => (kind === 'cabin' ? 'group' : kind)

/** Bookmarks, presences and messages call every room a group: the address alone tells a cabin. */
export const withCabinKind = (contact: Contact): Contact =>
  isCabinRoom(contact.jid) ? { ...contact, kind: 'cabin' } : contact

/** Cabins are rooms too. */
export const isRoom = (contact: Pick<Contact, 'kind'> | null | undefined): boolean =>
  (contact?.kind ?? 'chat') !== 'chat'

/** The store also holds people who merely wrote to us; these are nobody's contacts yet. */
export const isRosterContact = (contact: Pick<Contact, 'subscription' | 'kind'> | null | undefined): boolean =>
  contact?.subscription !== undefined && !isRoom(contact)

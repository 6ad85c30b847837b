import type { ModerationRecord } from '@/cabins/moderation/moderationElement'
import { bareJid } from '@/core/jid'
import { ofNick } from '@/core/ofNick'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { signal } from '@/core/signal'

const MOST_CACHED = 64

export interface CabinModerationState extends Omit<ModerationRecord, 'room'> {
  /** The watched cabin. */
  room: string | null
  /** "legacy": the service has no moderation, and everybody may speak. Only "ready" says who may. */
  status: 'unavailable' | 'loading' | 'ready' | 'legacy'
}

const NOTHING = { room: null, compatible: false, generation: '', revision: -1, rows: [] }
let state: CabinModerationState = { ...NOTHING, status: 'unavailable' }
const listeners = signal()

export const cabinModerationState = (): CabinModerationState => state

/** The answer unsubscribes. */
export const onCabinModerationChange = listeners.subscribe

export function setModeration(change: Partial<CabinModerationState>): void {
  state = { ...state, ...change }
  listeners.tell()
}

/** Of this run, by account and room; the oldest goes first. */
const lastRecords = new Map<string, ModerationRecord>()
const retiredGenerations = new Map<string, ReadonlySet<string>>()

function remember<T>(cache: Map<string, T>, key: string, value: T): void {
  cache.delete(key)
  cache.set(key, value)
  if (cache.size > MOST_CACHED) cache.delete(cache.keys().next().value!)
}

const keyOf = (account: string, room: string) => `${account}|${room}`

export const isRetired = (account: string, room: string, generation: string): boolean =>
  retiredGenerations.get(keyOf(account, room))?.has(generation) ?? false

/** Whether this run has ever had a record of the room. */
export const hadModeration = (account: string, room: string): boolean => lastRecords.has(keyOf(account, room))

export function beginModeration(account: string, room: string): void {
  setModeration({ ...NOTHING, room, ...lastRecords.get(keyOf(account, room)), status: 'loading' })
}

export const endModeration = (): void => setModeration({ ...NOTHING, status: 'unavailable' })

/**
 * Takes a record of the watched cabin; false when it isn't acceptable. Only an answer to a question (`asked`) may
 * bring a new generation: the room was loaded anew, and its revisions begin again.
 */
export function applyModerationState(record: ModerationRecord | null, account: string, asked: boolean): boolean {
  if (!record) return false
  const { room, generation, revision } = record
  const isNew = state.generation !== '' && generation !== state.generation
  if (isNew && !asked) return false
  if (isRetired(account, room, generation) || (!isNew && revision < state.revision)) return true
  const key = keyOf(account, room)
  if (isNew) remember(retiredGenerations, key, new Set(retiredGenerations.get(key)).add(state.generation))
  remember(lastRecords, key, record)
  setModeration({ ...record, status: 'ready' })
  return true
}

/** The one gate of every microphone and voice in a cabin. */
export function mayUseMicrophone(room: string | null, nick: string): boolean {
  if (!room || bareJid(room) !== state.room) return false
  if (state.status !== 'ready') return state.status === 'legacy'
  const { contacts, jid: own } = useSession.getState()
  const cabin = findContact(contacts, room)
  const jid = nick === cabin?.mucNick ? bareJid(own) : bareJid(ofNick(cabin?.mucOccupantJids, nick))
  return state.rows.some((row) => row.nick === nick && row.jid === jid && !row.muted)
}

export const isVoiceMutedByModerator = (room: string | null, jid: string): boolean =>
  Boolean(room) && bareJid(room) === state.room && state.rows.some((row) => row.jid === bareJid(jid) && row.muted)

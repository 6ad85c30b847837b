import type { CabinVoice } from '@/cabins/musicRoomSnapshot'

export interface CabinRow {
  /** Bare. */
  jid: string
  name: string
  /** The user isn't in its room, which alone tells who is there. */
  unseen?: true
  /** The nicks in the cabin's voice. */
  inVoice: readonly string[]
  /** How many people are there, in voice or not. */
  occupants: number
  /** It is the open cabin. */
  here: boolean
  /** The user is going in, from his press on. */
  joining: boolean
  /** The user owns it. */
  mine?: true
  /** The song, on the open cabin's row only. */
  playing?: string
}

/** The same record until something changed; the open cabin first, then the liveliest, then by name. */
export interface CabinListSnapshot {
  rows: readonly CabinRow[]
  current: string | null
  voice: CabinVoice
  /** Nobody hears the user, though he is in voice, or was until his line broke. */
  isVoiceBroken: boolean
  micOn: boolean
  deafened: boolean
  ptt: boolean
  notice: string | null
  error: string | null
  /** A new cabin is being made: nobody can begin another one. */
  creating: boolean
  /** The list was read once for this account. */
  loaded: boolean
  /** Moves with the names of the circles' cabins. */
  groupRevision: number
}

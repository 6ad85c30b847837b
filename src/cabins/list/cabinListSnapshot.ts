import type { CabinVoice } from '@/cabins/musicRoomSnapshot'

export interface CabinRow {
  /** Bare. */
  jid: string
  name: string
  /** The nicks in the cabin's voice. */
  inVoice: readonly string[]
  /** How many people are there, in voice or not. */
  occupants: number
  /** It is the open cabin. */
  here: boolean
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
  micOn: boolean
  deafened: boolean
  ptt: boolean
  notice: string | null
  error: string | null
  /** The list was read once for this account. */
  loaded: boolean
  /** Moves with the names of the circles' cabins. */
  groupRevision: number
}

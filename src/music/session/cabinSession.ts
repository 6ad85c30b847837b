import { setFields } from '@/core/setFields'
import { signal } from '@/core/signal'
import type { SameAccount } from '@/xmpp/client/captureSession'
import type { CabinVoice, MusicRoomSnapshot, UploadEntry } from '@/cabins/musicRoomSnapshot'
import type { Contact } from '@/core/session/contact'
import type { JoinedMusic } from '@/music/host/joinMusic'
import type { MusicParty } from '@/music/host/musicParty'
import type { Goodbye } from '@/music/session/absentPeople'

/** What the snapshot tells of the shared music. */
export type MusicView = Pick<
  MusicRoomSnapshot,
  | 'state'
  | 'isDj'
  | 'djPresent'
  | 'clock'
  | 'head'
  | 'musicRoom'
  | 'musicRoomName'
  | 'handoverTargets'
  | 'handoverRequests'
  | 'handoverFeedback'
  | 'handoverPending'
>

/**
 * The shared music of one room, as a stay follows it. Another room's music is another record: whoever waits compares
 * `stay.music`.
 */
export interface CabinMusic {
  /** Where it plays, bare. The open cabin, unless the user hosts in another one. */
  readonly room: string
  readonly party: MusicParty
  /** From somebody else in the room. */
  readonly hear: JoinedMusic['hear']
  view(): MusicView
  /** The room's people, their keys or the own nick may have changed: what waited for them can go on. */
  followPeople(): void
  /** Once a second: brings the player in line with the queue. */
  applySchedule(): void
  lineLost(): void
  /** The user is in the room again. */
  lineBack(): Promise<void>
  /** Why others would mind when the user leaves; null when they wouldn't. */
  leaveWarning(): string | null
  /** The host goes: whoever comes next takes over. Settles once the room was told, and at once for everybody else. */
  handOn(): Promise<void>
  /** Nothing of it may go on. `next`: where the user goes, and so stays if he is there already. */
  end(next?: string): void
}

/** One attempt to get into the voice. */
export interface VoiceEntry {
  done: Promise<void>
}

/**
 * One stay in a cabin, from the moment it is open until it closes. Whatever waits keeps the record and goes on while
 * `isCabinOpen`, so nothing of an old stay reaches the next one. After a change comes `changed`.
 */
export interface CabinStay {
  /** Bare. */
  readonly room: string
  readonly name: string
  /** The own bare JID. */
  readonly account: string
  readonly sameAccount: SameAccount
  readonly pin?: string
  music: CabinMusic
  /** Of the room where the user is about to host: it listens already, but isn't heard yet. */
  nextMusic?: CabinMusic
  voice: CabinVoice
  /** The user wants to be in voice, also while it can't be. */
  wantsVoice: boolean
  /** When nobody waits for that any more. */
  wishEnds: number
  wishTimer?: ReturnType<typeof setTimeout>
  /** The wish ended while he had still to allow people: once he does, he goes in. */
  endedAtDoor?: boolean
  /** Without a microphone. */
  listenOnly: boolean
  /** The running attempt. */
  entry?: VoiceEntry
  failedEntries: number
  /** Until it runs out nobody but the user tries again. */
  retryTimer?: ReturnType<typeof setTimeout>
  deafened: boolean
  /** The user wants to speak, and is silent only because nobody knows at the moment whether he may. */
  micHeld: boolean
  /** The moderation, which didn't answer, is asked again and again. */
  asksModeration?: boolean
  /** Who is in the room is known for sure, so coming and going may be heard. */
  rosterReady: boolean
  /** The room as it was when the server connection broke, until it is known anew who is there and who may speak. */
  lastSeen?: Contact
  /** Who left in the last seconds. */
  goodbyes: readonly Goodbye[]
  /** The room as it was when the server connection broke, while others may still be on their way back. */
  awaited?: { room: Contact; until: number }
  /** Whom the moderation let speak when that was last known, by nick. */
  readonly allowed: Map<string, boolean>
  error: string | null
  notice: string | null
  uploads: readonly UploadEntry[]
  closing?: Promise<void>
  /** What undoes the listeners and timers of the open cabin. */
  readonly cleanUps: (() => void)[]
}

export const musicsOf = ({ music, nextMusic }: CabinStay): readonly CabinMusic[] =>
  nextMusic ? [music, nextMusic] : [music]

let current: CabinStay | null = null
const listeners = signal()

/** The open cabin. */
export const cabinStay = (): CabinStay | null => current
export const setCabinStay = (stay: CabinStay | null): void => void (current = stay)

/** Ask after each wait: a stay ends with its account too. */
export const isCabinOpen = (stay: CabinStay): boolean => stay === current && stay.sameAccount()

/** Told after each change; the answer unsubscribes. */
export const onCabinChange = listeners.subscribe

let changes = 0
/** Moves with every change: what was derived before is old. */
export const changeCount = (): number => changes

/** Something that the snapshot shows may be different now. */
export function changed(): void {
  changes++
  listeners.tell()
}

/** Takes over fields of the stay and tells everybody. */
export function updateStay<K extends keyof CabinStay>(stay: CabinStay, change: Pick<CabinStay, K>): void {
  setFields(stay, change)
  changed()
}

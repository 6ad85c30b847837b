import { realJid } from '@/cabinmedia/mixer/voicePrefs'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { VOICE_HOLD_MS } from '@/calls/voice/voiceOwnership'
import type { Contact } from '@/core/session/contact'
import type { CabinStay } from '@/music/session/cabinSession'

/* A server that stops lets people go one by one before the connection breaks, and later they come back one by one. */

/**
 * Whoever went so shortly before the server connection broke counts as still there: nothing tells a goodbye from the
 * server's end.
 */
const GOODBYE_MS = 5000

interface Person {
  nick: string
  /** Empty when the room hid it. */
  jid: string
  inVoice: boolean
}

export interface Goodbye extends Person {
  at: number
  /** Whether the moderation let him speak. */
  maySpeak: boolean
}

const voices = () => roomCallManager.snapshot()?.peers ?? []

function withPeople(cabin: Contact, people: readonly Person[]): Contact {
  const { mucOccupants = [], mucOccupantJids, callNicks = [] } = cabin
  const inVoice = people.filter((person) => person.inVoice)
  return {
    ...cabin,
    mucOccupants: [...mucOccupants, ...people.map(({ nick }) => nick)],
    mucOccupantJids: { ...mucOccupantJids, ...Object.fromEntries(people.map(({ nick, jid }) => [nick, jid])) },
    callNicks: [...callNicks, ...inVoice.map(({ nick }) => nick)],
  }
}

/** To be called with each change of the room while the server connection stands. */
export function noteGoodbyes(stay: CabinStay, now: Contact | undefined, before: Contact | undefined): void {
  const gone = before?.mucOccupants?.filter((nick) => !now?.mucOccupants?.includes(nick)) ?? []
  if (!before || gone.length === 0) return
  const at = Date.now()
  const held = voices().filter(({ away }) => away)
  const goodbyes = gone.map((nick) => {
    const maySpeak = stay.allowed.get(nick) === true
    return { nick, jid: realJid(before, nick), inVoice: held.some((voice) => voice.nick === nick), at, maySpeak }
  })
  stay.goodbyes = [...stay.goodbyes.filter((known) => at - known.at < GOODBYE_MS), ...goodbyes]
}

/** The server connection broke. */
export function keepLastSeen(stay: CabinStay, known: Contact | undefined): void {
  const cabin = withAwaited(stay, known)
  if (!cabin || stay.lastSeen) return
  const last = new Map(stay.goodbyes.map((goodbye) => [goodbye.nick, goodbye]))
  const missed = [...last.values()].filter(
    ({ nick, at }) => Date.now() - at < GOODBYE_MS && !cabin.mucOccupants?.includes(nick),
  )
  for (const { nick, maySpeak } of missed) stay.allowed.set(nick, maySpeak)
  stay.lastSeen = withPeople(cabin, missed)
}

/** The server connection is back, and the room has named its people. */
export function forgetLastSeen(stay: CabinStay): void {
  const { lastSeen: room } = stay
  if (room) stay.awaited = { room, until: Date.now() + VOICE_HOLD_MS }
  stay.lastSeen = undefined
}

/** Those who were in voice when the server connection broke are awaited as long as their voices may come back. */
export function withAwaited({ awaited }: CabinStay, cabin: Contact | undefined): Contact | undefined {
  if (!cabin || !awaited || Date.now() >= awaited.until) return cabin
  const { room } = awaited
  // Also those whom the voice itself, which may return later, doesn't know to be away yet.
  const missing = voices().filter(({ nick }) => room.callNicks?.includes(nick) && !cabin.mucOccupants?.includes(nick))
  return withPeople(
    cabin,
    missing.map(({ nick }) => ({ nick, jid: realJid(room, nick), inVoice: true })),
  )
}

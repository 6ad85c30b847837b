import type { CabinPresence } from '@/cabinmedia/presence/cabinPresence'
import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { signal } from '@/core/signal'

/** What a member's tile shows. */
export interface CabinPerson {
  mic: boolean | null
  deaf: boolean
  cam: boolean
  watchingScreen?: true
}

/** What the user tells of himself; his microphone is null while nothing is known of it. */
type CabinSelf = Pick<CabinPerson, 'mic' | 'deaf' | 'cam'>

type SharingAudio = 'on' | 'unavailable' | 'off'

/** Pictures and signals of the cabin that the user is in. A new record at every change. */
export interface CabinMediaState {
  room: string | null
  /** The own screen is shown. */
  sharing: boolean
  sharingAudio: SharingAudio
  sharers: readonly string[]
  /** Whose screen the user watches, and whose is on its way. */
  watchingNick: string | null
  connectingNick: string | null
  watchingScreen: boolean
  /** Who watches the own screen. */
  viewers: readonly string[]
  stream: MediaStream | null
  /** Of the watched screen, 0 to 2. */
  volume: number
  people: Readonly<Record<string, CabinPerson>>
  /** The others' cameras. */
  videos: Readonly<Record<string, MediaStream>>
  self: CabinSelf
}

let state: CabinMediaState = {
  room: null,
  sharing: false,
  sharingAudio: 'off',
  sharers: [],
  watchingNick: null,
  connectingNick: null,
  watchingScreen: false,
  viewers: [],
  stream: null,
  volume: 1,
  people: {},
  videos: {},
  self: { mic: null, deaf: false, cam: false },
}
const listeners = signal()

/** By room and nick: what everybody last said, also in rooms that the user isn't looking at. */
const roomPeople = perAccount(() => new Map<string, Map<string, CabinPresence>>())

export const cabinScreenState = (): CabinMediaState => state

/** The listener reads the state itself. */
export const onCabinScreenState = listeners.subscribe

export function publishCabinScreenState(change: Partial<CabinMediaState> = {}): void {
  state = { ...state, ...change }
  listeners.tell()
}

const peopleIn = (room: string): [string, CabinPresence][] => [...(roomPeople().get(bareJid(room)) ?? [])]
const nicksWhere = (room: string, holds: (presence: CabinPresence) => boolean): string[] =>
  peopleIn(room)
    .filter(([, presence]) => holds(presence))
    .map(([nick]) => nick)
    .toSorted()

/** From entries: a nick may be any text. */
export const cabinRoomPeople = (room: string): Pick<CabinMediaState, 'sharers' | 'people'> => ({
  sharers: nicksWhere(room, ({ screen }) => screen),
  people: Object.fromEntries(
    peopleIn(room).map(([nick, { mic, deaf, cam, watchingScreen }]) => [
      nick,
      { mic, deaf, cam, ...(watchingScreen && { watchingScreen }) },
    ]),
  ),
})

export function setCabinScreenRoom(room: string | null): void {
  const next = room === null ? null : bareJid(room)
  publishCabinScreenState({
    room: next,
    ...cabinRoomPeople(next ?? ''),
    ...(next !== state.room && { watchingScreen: false }),
  })
}

export const setScreenSharing = (sharing: boolean, audio: SharingAudio = 'off'): void =>
  publishCabinScreenState({ sharing, sharingAudio: sharing ? audio : 'off' })

export const setWatchedScreen = (watchingNick: string | null, stream: MediaStream | null): void =>
  publishCabinScreenState({ watchingNick, stream })

/** Whether it changed something. */
export function setWatchingScreen(room: string, watchingScreen: boolean): boolean {
  if (bareJid(room) !== state.room || watchingScreen === state.watchingScreen) return false
  publishCabinScreenState({ watchingScreen })
  return true
}

export function setConnectingNick(connectingNick: string | null): void {
  if (connectingNick !== state.connectingNick) publishCabinScreenState({ connectingNick })
}

export function setScreenViewers(nicks: readonly string[]): void {
  const viewers = [...new Set(nicks.map((nick) => nick.trim()).filter(Boolean))].toSorted()
  if (JSON.stringify(viewers) !== JSON.stringify(state.viewers)) publishCabinScreenState({ viewers })
}

export const setScreenVolume = (volume: number): void =>
  publishCabinScreenState({ volume: Number.isFinite(volume) ? Math.min(2, Math.max(0, volume)) : 1 })

/** Whether it changed something. */
export function setCabinSelfSignals({ mic, deaf, cam }: CabinSelf): boolean {
  const { self } = state
  if (self.mic === mic && self.deaf === deaf && self.cam === cam) return false
  publishCabinScreenState({ self: { mic, deaf, cam } })
  return true
}

/** What a member says; null when he is gone. Most presences say nothing new, and then nobody hears of them. */
export function setCabinPerson(room: string, nick: string, presence: CabinPresence | null): void {
  const key = bareJid(room)
  if (!key || !nick) return
  const rooms = roomPeople()
  const people = rooms.get(key) ?? new Map<string, CabinPresence>()
  if (JSON.stringify(people.get(nick) ?? null) === JSON.stringify(presence)) return
  if (presence) people.set(nick, presence)
  else people.delete(nick)
  if (people.size > 0) rooms.set(key, people)
  else rooms.delete(key)
  publishCabinScreenState(key === state.room ? cabinRoomPeople(key) : {})
}

/** Whoever left while the server connection was down never said so. */
export function forgetAbsentPeople(room: string, present: readonly string[]): void {
  for (const [nick] of peopleIn(room)) if (!present.includes(nick)) setCabinPerson(room, nick, null)
}

const personIn = (room: string, nick: string) => roomPeople().get(bareJid(room))?.get(nick)

export const hasCabinPerson = (room: string, nick: string): boolean => personIn(room, nick) !== undefined
export const cabinPersonPlatform = (room: string, nick: string): CabinPresence['plat'] =>
  personIn(room, nick)?.plat ?? ''
export const memberSendsRobot = (room: string, nick: string): boolean => personIn(room, nick)?.robot === true
export const tresicNicks = (room: string): string[] => nicksWhere(room, ({ tresic }) => tresic)

/** Changes whenever somebody comes, goes or tells that the moderation changed. */
export const cabinModerationKey = (room: string): string =>
  JSON.stringify(
    peopleIn(room)
      .map(([nick, { moderation }]) => [nick, moderation] as const)
      .toSorted(([a], [b]) => (a < b ? -1 : 1)),
  )

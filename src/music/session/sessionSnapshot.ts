import { cabinVoiceMixer } from '@/cabinmedia/mixer/voiceMixer'
import { realJid } from '@/cabinmedia/mixer/voicePrefs'
import { announcedVoiceLinks } from '@/cabinmedia/presence/voiceLinks'
import { mergeCabinVoicePairs } from '@/cabinmedia/presence/voicePairs'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { type MusicMember, type MusicRoomSnapshot, NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { roomInfo } from '@/cabins/rooms/cabinRooms'
import { russianOrder } from '@/core/russianOrder'
import type { Contact } from '@/core/session/contact'
import { sameData } from '@/core/session/contactList'
import { contactOf } from '@/core/session/contactOf'
import { useSettings } from '@/core/settings/settingsStore'
import { decodedTrack, trackError } from '@/music/player/decodedTracks'
import { musicVolume } from '@/music/player/musicVolume'
import { withAwaited } from '@/music/session/absentPeople'
import { isCutOff } from '@/music/session/cabinPeople'
import { type CabinStay, cabinStay, changeCount, type MusicView } from '@/music/session/cabinSession'
import { CABIN_RECONNECT_NOTICE, unallowedNotice } from '@/music/voice/recipientWait'

let snapshot = NO_CABIN
let derivedAt = -1

/** The open cabin as screens show it: the same object, and the same parts of it, until they say something new. */
export function sessionSnapshot(): MusicRoomSnapshot {
  if (derivedAt === changeCount()) return snapshot
  derivedAt = changeCount()
  const stay = cabinStay()
  snapshot = keepSame(snapshot, stay ? snapshotOf(stay) : snapshotOfNone())
  return snapshot
}

const snapshotOfNone = (): MusicRoomSnapshot => ({
  ...NO_CABIN,
  ptt: useSettings.getState().cabinPtt,
  musicVolume: musicVolume(),
})

type NowPlaying = MusicRoomSnapshot['nowPlaying']

/** Decoded songs are big and never edited: they are compared by identity. */
const isSameSong = (a: NowPlaying, b: NowPlaying) =>
  a?.loaded === b?.loaded && a?.error === b?.error && sameData(a?.track, b?.track)

/** The place in the song moves all the time; whoever shows it goes on from the beginning's time. */
const isSamePlace = (a: MusicRoomSnapshot['head'], b: MusicRoomSnapshot['head']) =>
  a?.index === b?.index && a?.playing === b?.playing && a?.startAt === b?.startAt

function isSame(before: MusicRoomSnapshot, now: MusicRoomSnapshot, key: keyof MusicRoomSnapshot): boolean {
  if (key === 'nowPlaying') return isSameSong(before[key], now[key])
  return key === 'head' ? isSamePlace(before[key], now[key]) : sameData(before[key], now[key])
}

function keepSame(before: MusicRoomSnapshot, now: MusicRoomSnapshot): MusicRoomSnapshot {
  const keys = Object.keys(now) as (keyof MusicRoomSnapshot)[]
  const kept = keys.filter((key) => isSame(before, now, key))
  if (kept.length === keys.length) return before
  const known = Object.fromEntries(kept.map((key) => [key, before[key]]))
  return { ...now, members: keepMembers(before.members, now.members), ...known }
}

/** Of ten tiles only that of the speaker is drawn again. */
const keepMembers = (before: readonly MusicMember[], now: readonly MusicMember[]) =>
  now.map((member) => before.find((known) => sameData(known, member)) ?? member)

function snapshotOf(stay: CabinStay): MusicRoomSnapshot {
  const { room, voice, name, deafened, uploads, error, notice } = stay
  const cabin = stay.lastSeen ?? withAwaited(stay, contactOf(room))
  const { mucNick = '', callNicks = [], callVoicePairs = {} } = cabin ?? {}
  const isOn = voice === 'on'
  const music = stay.music.view()
  const members = membersOf(stay, cabin, music.state?.dj)
  const inVoice = [...new Set([...callNicks, ...(isOn ? [mucNick] : [])])]
  return {
    ...music,
    room,
    roomName: roomInfo(room, name).name,
    myNick: mucNick,
    voice,
    voiceWaits: voice === 'off' && stay.wantsVoice,
    voiceLink: roomCallManager.cabinVoiceLink(room),
    voicePairs: mergeCabinVoicePairs(inVoice, callVoicePairs, mucNick, isOn ? announcedVoiceLinks(room) : null),
    // Offline the button shows what comes with it, and may be pressed to prevent it.
    micOn: isOn && (roomCallManager.isMicOn || (stay.micHeld && isCutOff(stay))),
    ptt: useSettings.getState().cabinPtt,
    deafened,
    nowPlaying: nowPlaying(music),
    members,
    isCutOff: isCutOff(stay),
    uploads,
    musicVolume: musicVolume(),
    error,
    notice: roomCallManager.isReconnecting(room)
      ? CABIN_RECONNECT_NOTICE
      : (notice ?? (isOn ? unallowedNotice() : null)),
  }
}

function nowPlaying({ state, head }: MusicView): NowPlaying {
  const track = head && state?.queue[head.index]
  if (!track) return null
  const loaded = decodedTrack(track.id)
  const error = trackError(track.id)
  return { track, ...(loaded && { loaded }), ...(error && { error }) }
}

function membersOf({ voice }: CabinStay, cabin: Contact | undefined, dj: string | undefined): MusicMember[] {
  const { mucNick = '', mucOccupants = [], callNicks = [] } = cabin ?? {}
  const speaking = cabinVoiceMixer.speakingSet()
  const nicks = new Set([...mucOccupants, ...callNicks, mucNick])
  nicks.delete('')
  const members = [...nicks].map((nick): MusicMember => {
    const isMe = nick === mucNick
    const jid = realJid(cabin ?? {}, nick)
    return {
      nick,
      ...(jid && { jid }),
      isMe,
      isDj: nick === dj,
      inVoice: isMe ? voice === 'on' : callNicks.includes(nick),
      speaking: isMe ? cabinVoiceMixer.amISpeaking && roomCallManager.isMicOn : speaking.has(nick),
      ...cabinVoiceMixer.getUserPrefs(nick),
    }
  })
  // Whoever begins the music stays where he is: the eye has found him there.
  return members.toSorted((a, b) => +b.inVoice - +a.inVoice || russianOrder.compare(a.nick, b.nick))
}

import { cabinVoiceMixer } from '@/cabinmedia/mixer/voiceMixer'
import { announcedVoiceLinks } from '@/cabinmedia/presence/voiceLinks'
import { mergeCabinVoicePairs } from '@/cabinmedia/presence/voicePairs'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { type MusicMember, type MusicRoomSnapshot, NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { roomInfo } from '@/cabins/rooms/cabinRooms'
import { russianOrder } from '@/core/russianOrder'
import { sameData } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { cabinContact } from '@/music/session/cabinPeople'
import { type CabinStay, changeCount, currentStay } from '@/music/session/cabinSession'
import { CABIN_RECONNECT_NOTICE } from '@/music/voice/recipientWait'

let snapshot = NO_CABIN
let derivedAt = -1

/** The open cabin as screens show it: the same object, and the same parts of it, until they say something new. */
export function sessionSnapshot(): MusicRoomSnapshot {
  if (derivedAt === changeCount()) return snapshot
  derivedAt = changeCount()
  const stay = currentStay()
  snapshot = keepSame(snapshot, stay ? snapshotOf(stay) : snapshotOfNone())
  return snapshot
}

/** 0 to 1. */
const musicVolume = () => Math.min(1, Math.max(0, useSettings.getState().musicVolume / 100))

const snapshotOfNone = (): MusicRoomSnapshot => ({
  ...NO_CABIN,
  ptt: useSettings.getState().cabinPtt,
  musicVolume: musicVolume(),
})

/** Decoded tracks are big and never edited: they are compared by identity. */
const isSame = (key: string, before: unknown, now: unknown) =>
  key === 'nowPlaying' ? Object.is(before, now) : sameData(before, now)

function keepSame(before: MusicRoomSnapshot, now: MusicRoomSnapshot): MusicRoomSnapshot {
  let isNew = false
  const kept = Object.entries(now).map(([key, value]) => {
    const known = before[key as keyof MusicRoomSnapshot]
    if (isSame(key, known, value)) return [key, known] as const
    isNew = true
    return [key, key === 'members' ? keepMembers(before.members, value as readonly MusicMember[]) : value] as const
  })
  return isNew ? (Object.fromEntries(kept) as unknown as MusicRoomSnapshot) : before
}

/** Of ten tiles only that of the speaker is drawn again. */
const keepMembers = (before: readonly MusicMember[], now: readonly MusicMember[]) =>
  now.map((member) => before.find((known) => sameData(known, member)) ?? member)

function snapshotOf(stay: CabinStay): MusicRoomSnapshot {
  const { room, voice, name, deafened, uploads, error, notice } = stay
  const { mucNick = '', callNicks = [], callVoicePairs = {} } = cabinContact(room) ?? {}
  const isOn = voice === 'on'
  const music = stay.music.view()
  const members = membersOf(stay, music.state?.dj)
  const inVoice = [...new Set([...callNicks, ...(isOn ? [mucNick] : [])])]
  return {
    ...music,
    room,
    roomName: roomInfo(room, name).name,
    myNick: mucNick,
    voice,
    voiceLink: isOn ? roomCallManager.cabinVoiceLink(room) : null,
    voicePairs: mergeCabinVoicePairs(inVoice, callVoicePairs, mucNick, isOn ? announcedVoiceLinks(room) : null),
    micOn: isOn && roomCallManager.isMicOn,
    ptt: useSettings.getState().cabinPtt,
    deafened,
    nowPlaying: null,
    members,
    uploads,
    musicVolume: musicVolume(),
    error,
    notice: roomCallManager.isReconnecting(room) ? CABIN_RECONNECT_NOTICE : notice,
  }
}

function membersOf({ room, voice }: CabinStay, dj: string | undefined): MusicMember[] {
  const { mucNick = '', mucOccupants = [], callNicks = [] } = cabinContact(room) ?? {}
  const { resolveMucOccupantJid } = useSession.getState()
  const speaking = cabinVoiceMixer.speakingSet()
  const nicks = new Set([...mucOccupants, ...callNicks, mucNick])
  nicks.delete('')
  const members = [...nicks].map((nick): MusicMember => {
    const isMe = nick === mucNick
    const jid = resolveMucOccupantJid(room, nick)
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
  const rank = ({ isDj, inVoice }: MusicMember) => (isDj ? 0 : inVoice ? 1 : 2)
  return members.toSorted((a, b) => rank(a) - rank(b) || russianOrder.compare(a.nick, b.nick))
}

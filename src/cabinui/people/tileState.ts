import type { CabinMediaState, CabinPerson } from '@/cabinmedia/state/cabinMediaState'
import type { MusicMember, MusicRoomSnapshot } from '@/cabins/musicRoomSnapshot'
import { type VoiceStar, voiceLinkStateText, voicePairStars } from '@/cabinui/people/voiceStars'
import { audioBadgeLabel, type AudioFlags } from '@/callui/stage/audioBadges'
import { nameInRoom } from '@/core/chatprefs/chatName'
import { bareJid } from '@/core/jid'
import { ofNick } from '@/core/ofNick'
import type { Contact } from '@/core/session/contact'

/** All that a member's tile says, but for his picture. */
export interface TileState {
  nick: string
  /** What the user calls him. */
  name: string
  /** Bare; empty where the room hides it. */
  jid: string
  isMe: boolean
  inVoice: boolean
  speaking: boolean
  camOn: boolean
  sharing: boolean
  watching: boolean
  audio: AudioFlags
  stars: readonly VoiceStar[]
}

export interface TilesAround {
  music: Pick<MusicRoomSnapshot, 'room' | 'micOn' | 'deafened' | 'voicePairs'>
  media: CabinMediaState
  /** Of this cabin. */
  people: CabinMediaState['people']
  sharers: readonly string[]
  /** The cabin among the contacts. */
  cabin: Contact | undefined
  own: string
  /** How loud the others are, in per cent. */
  callVolume: number
  isModerated: (jid: string) => boolean
}

/** Bare; empty when neither the session nor the room's list knows it. */
export const memberJid = ({ nick, jid }: Pick<MusicMember, 'nick' | 'jid'>, cabin: Contact | undefined): string =>
  bareJid(jid ?? cabin?.mucMembers?.find((member) => member.nick === nick)?.jid)

function audioOf(member: MusicMember, person: CabinPerson | undefined, jid: string, around: TilesAround): AudioFlags {
  const moderated = jid !== '' && around.isModerated(jid)
  const { micOn, deafened } = around.music
  if (member.isMe) return { micMuted: !micOn, deafened, moderated }
  const micMuted = typeof person?.mic === 'boolean' ? !person.mic : undefined
  return { micMuted, deafened: person?.deaf, locallyMuted: member.muted, moderated }
}

export function tileState(member: MusicMember, around: TilesAround): TileState {
  const { music, media, people, sharers, cabin, own, callVolume } = around
  const { nick, isMe, inVoice, volume } = member
  const person = ofNick(people, nick) ?? ofNick(media.people, nick)
  const jid = isMe ? bareJid(own) : memberJid(member, cabin)
  const audio = audioOf(member, person, jid, around)
  const isHeard = isMe || (!audio.locallyMuted && !music.deafened && volume > 0 && callVolume > 0)
  const isHere = media.room !== null && media.room === music.room
  const room = music.room ?? ''
  const stars = inVoice ? voicePairStars(music.voicePairs, nick) : []
  return {
    nick,
    name: nameInRoom(room, nick, jid),
    jid,
    isMe,
    inVoice,
    speaking: inVoice && member.speaking && audio.micMuted !== true && !audio.moderated && isHeard,
    camOn: isMe && isHere ? media.self.cam : (person?.cam ?? false),
    sharing: isMe ? isHere && media.sharing : sharers.includes(nick),
    watching: isMe
      ? isHere && media.watchingScreen
      : person?.watchingScreen === true || (isHere && media.sharing && media.viewers.includes(nick)),
    audio,
    stars: stars.map((star) => ({ ...star, peer: nameInRoom(room, star.peer) })),
  }
}

export const SHOWS_SCREEN_TEXT = 'Показывает экран'
export const WATCHES_SCREEN_TEXT = 'Смотрит демонстрацию'

/** The whole tile in words, for who can't see it. */
export function tileLabel({ name, speaking, inVoice, sharing, watching, audio, stars }: TileState): string {
  const state = [
    name,
    speaking && 'говорит',
    !inVoice && 'не в голосе',
    sharing && SHOWS_SCREEN_TEXT.toLowerCase(),
    watching && WATCHES_SCREEN_TEXT.toLowerCase(),
    audioBadgeLabel(audio),
  ]
  const sentences = [state.filter(Boolean).join(', '), ...stars.map(voiceLinkStateText)]
  return `${sentences.join('. ')}. Громкость, написать, позвать, позвонить`
}

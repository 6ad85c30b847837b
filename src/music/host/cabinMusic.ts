import { roomPin } from '@/cabinmedia/ports'
import { cabinPersonPlatform } from '@/cabinmedia/state/cabinMediaState'
import { joinMusicRoomMuc, leaveMusicRoomMuc, roomInfo } from '@/cabins/rooms/cabinRooms'
import { detectPlatform } from '@/core/platform/detect'
import { log } from '@/core/log/logger'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { unconfirmedRoomRecipients } from '@/crypto/trust/roomRecipients'
import { musicNow } from '@/music/clock/musicNow'
import { openRequests } from '@/music/host/handoverRequests'
import { musicHostCandidates } from '@/music/host/hostChoice'
import { handMusicTo, successorOf } from '@/music/host/hostProtocol'
import { joinMusic } from '@/music/host/joinMusic'
import {
  hasHost,
  isHost,
  isHostSilent,
  isMusicPlaying,
  musicHead,
  musicPlan,
  type MusicWorld,
} from '@/music/host/musicParty'
import { sendMusic } from '@/music/host/musicMail'
import { loadTrack } from '@/music/player/decodedTracks'
import { musicPlayer } from '@/music/player/musicPlayer'
import { isListedIn, nickOf } from '@/music/session/cabinPeople'
import { type CabinMusic, type CabinStay, changed } from '@/music/session/cabinSession'
import { captureSession } from '@/xmpp/client/captureSession'

const SILENT_TEXT = 'Ведущий не отвечает. Если он не вернётся, музыку поведёт другой.'

type Listener = Pick<CabinStay, 'room' | 'name' | 'account' | 'voice'> & Partial<Pick<CabinStay, 'music'>>

/** The music of a room, as this device sees and reaches it. */
function worldOf(stay: Listener, room: string, onChange: () => void): MusicWorld {
  const me = () => nickOf(room)
  const isInVoice = () => stay.voice === 'on' && room === stay.room
  const voiceNicks = () => contactOf(room)?.callNicks ?? []
  return {
    now: musicNow,
    later(run, ms) {
      const timer = setTimeout(run, ms)
      return () => clearTimeout(timer)
    },
    me,
    isInVoice,
    voiceNicks,
    seats: () =>
      musicHostCandidates(
        voiceNicks(),
        { nick: me(), inVoice: isInVoice(), exe: detectPlatform() === 'desktop' },
        (nick) => cabinPersonPlatform(room, nick) === 'exe',
      ),
    identityOf(nick) {
      if (!voiceNicks().includes(nick)) return undefined
      const { resolveMucOccupantResource, resolveMucOccupantJid } = useSession.getState()
      return resolveMucOccupantResource(room, nick) ?? resolveMucOccupantJid(room, nick)
    },
    listeners() {
      if (!isListedIn(room)) return []
      const people = new Set(Object.values(contactOf(room)?.mucOccupantJids ?? {}))
      people.delete(stay.account)
      const strangers = unconfirmedRoomRecipients(stay.account, room, [...people])
      return [...people].filter((jid) => !strangers.includes(jid))
    },
    send: (message, options) => sendMusic(room, message, options),
    changed: onChange,
  }
}

/**
 * The server connection is back, and the user not yet in a room where only his music is. Whoever refuses him ends that
 * music.
 */
async function returnTo(room: string): Promise<void> {
  try {
    await joinMusicRoomMuc(room, await roomPin(room))
  } catch (error) {
    log.warn('music', 'no return to the cabin of the music', error)
  }
}

interface RoomOptions {
  /** The user came into the room for its music alone. */
  isGuest?: boolean
}

/** The music of a room, from the moment the user is there. */
export function cabinMusic(stay: Listener, room: string, { isGuest = false }: RoomOptions = {}): CabinMusic {
  let timer: ReturnType<typeof setTimeout> | undefined
  let shown = ''
  const isHeard = () => stay.music?.party === party

  /** Brings the player in line with the queue, and looks again when something changes by itself. */
  const play = () => {
    clearTimeout(timer)
    if (party.hasEnded || !isHeard()) return
    const { target, preload, wakeIn } = musicPlan(party, room)
    musicPlayer.setTarget(target)
    if (preload) loadTrack(preload, room)
    if (wakeIn !== undefined) timer = setTimeout(play, wakeIn)
  }
  const onChange = () => {
    play()
    changed()
  }
  const joined = joinMusic(worldOf(stay, room, onChange))
  const { party } = joined

  return {
    room,
    party,
    hear: joined.hear,
    view() {
      const { state, clock, feedback, request } = party
      const isDj = isHost(party)
      const { identityOf, me, voiceNicks } = party.world
      const targets = isDj ? voiceNicks().filter((nick) => nick !== me()) : []
      return {
        state,
        isDj,
        djPresent: hasHost(party),
        clock,
        head: musicHead(party),
        musicRoom: room === stay.room ? null : room,
        musicRoomName: room === stay.room ? '' : roomInfo(room).name,
        handoverTargets: targets.flatMap((nick) => {
          const identity = identityOf(nick)
          return identity ? [{ nick, identity }] : []
        }),
        handoverRequests: openRequests(party),
        handoverFeedback: feedback || (isHostSilent(party) ? SILENT_TEXT : ''),
        handoverPending: request !== undefined,
      }
    },
    followPeople: joined.followPeople,
    applySchedule() {
      joined.tick()
      play()
      // Time alone makes a host absent, or a song the next one.
      const now = `${hasHost(party)} ${isHostSilent(party)} ${musicHead(party)?.index}`
      if (now !== shown) changed()
      shown = now
    },
    lineLost: joined.lineLost,
    async lineBack() {
      const { sameConnection } = captureSession()
      if (room !== stay.room) await returnTo(room)
      if (sameConnection()) await joined.lineBack()
    },
    leaveWarning() {
      if (!isHost(party) || !isMusicPlaying(party) || successorOf(party)) return null
      const name = room === stay.room ? stay.name : roomInfo(room).name
      return `TREsic замолчит у всех в «${name}».`
    },
    handOn: () => handMusicTo(party, successorOf(party)),
    end(next) {
      if (party.hasEnded) return // by now the room may be his open cabin
      joined.end()
      clearTimeout(timer)
      if (isHeard()) musicPlayer.setTarget(null)
      if (isGuest && room !== next) leaveMusicRoomMuc(room).catch(() => {}) // with the connection it ends anyway
    },
  }
}

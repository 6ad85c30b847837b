import { roomPin } from '@/cabinmedia/ports'
import { joinMusicRoomMuc } from '@/cabins/rooms/cabinRooms'
import { bareJid, isCabinRoom } from '@/core/jid'
import { contactOf } from '@/core/session/contactOf'
import { cabinMusic } from '@/music/host/cabinMusic'
import { askForState, claimMusic } from '@/music/host/hostProtocol'
import { hasHost } from '@/music/host/musicParty'
import { unlockMusicContext } from '@/music/player/musicContext'
import { cabinContext } from '@/music/session/cabinContext'
import { type CabinMusic, type CabinStay, cabinStay, changed } from '@/music/session/cabinSession'
import { handOnSoon } from '@/music/session/closeCabin'
import { openCabin } from '@/music/session/openCabin'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { demandLine } from '@/xmpp/sending/sendConfirmed'

/**
 * Brings the user's music into a cabin. His voice stays where it is. In his own cabin somebody else may host by then:
 * he listens, which is no failure.
 */
export async function hostCabin(jid: string): Promise<void> {
  const room = bareJid(jid)
  if (!isCabinRoom(room)) throw new Error('Это не каюта')
  if (!cabinStay()) await openCabin(room)
  const { stay, music, check } = cabinContext()
  await unlockMusicContext()
  check()
  if (music.room === room) return takeOver(stay, music)

  const isGuest = room !== stay.room && !contactOf(room)?.mucJoined
  if (room !== stay.room) {
    const pin = await roomPin(room)
    check()
    await joinMusicRoomMuc(room, pin)
  }
  // What the user hosts stays as it is until the other room has taken him.
  const next = cabinMusic(stay, room, { isGuest })
  stay.nextMusic = next
  try {
    check()
    await askWhatPlays(next)
    check()
    await takeOver(stay, next)
    check()
  } catch (error) {
    stay.nextMusic = undefined
    await handOnSoon(next)
    next.end()
    throw error
  }
  moveMusic(stay, next)
  await handOnSoon(music)
  music.end()
}

/**
 * Over a slow server connection the room hears the question late: only then begins the time in which its host may
 * answer. Nobody should give up his music for one that isn't free.
 */
async function askWhatPlays({ party }: CabinMusic): Promise<void> {
  const client = getXmpp()
  await askForState(party)
  if (client) await demandLine(client)
  party.askedAt = party.world.now()
}

/** From now on the user hears this music. */
function moveMusic(stay: CabinStay, music: CabinMusic): void {
  stay.music = music
  stay.nextMusic = undefined
  stay.uploads = stay.uploads.filter(({ phase }) => phase === 'error') // the others were for the music before
  music.applySchedule()
  changed()
}

async function takeOver(stay: CabinStay, { room, party }: CabinMusic): Promise<void> {
  await claimMusic(party).catch((error: unknown) => {
    if (room !== stay.room || !hasHost(party)) throw error
  })
}

/** The cabin is gone: what played there is over, and the own one's music is heard again. */
export function dropHostedMusic(jid: string): void {
  const stay = cabinStay()
  const room = bareJid(jid)
  if (!stay || stay.music.room !== room || stay.room === room) return
  const { music } = stay
  const own = cabinMusic(stay, stay.room)
  moveMusic(stay, own)
  music.end()
  own.followPeople()
}

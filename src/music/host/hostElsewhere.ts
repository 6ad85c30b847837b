import { roomPin } from '@/cabinmedia/ports'
import { joinMusicRoomMuc, leaveMusicRoomMuc } from '@/cabins/rooms/cabinRooms'
import { bareJid, isCabinRoom } from '@/core/jid'
import { cabinMusic } from '@/music/host/cabinMusic'
import { claimMusic } from '@/music/host/hostProtocol'
import { hasHost } from '@/music/host/musicParty'
import { unlockMusicContext } from '@/music/player/musicContext'
import { cabinContext } from '@/music/session/cabinContext'
import { cabinContact } from '@/music/session/cabinPeople'
import { type CabinStay, cabinStay, changed } from '@/music/session/cabinSession'
import { handOnSoon } from '@/music/session/closeCabin'
import { openCabin } from '@/music/session/openCabin'

/**
 * Brings the user's music into a cabin. His voice stays where it is. In his own cabin somebody else may host by then:
 * he listens, which is no failure.
 */
export async function hostCabin(jid: string): Promise<void> {
  const room = bareJid(jid)
  if (!isCabinRoom(room)) throw new Error('Это не каюта')
  if (!cabinStay()) await openCabin(room)
  const { stay, music, check } = cabinContext()
  if (music.room === room) return takeOver()

  await handOnSoon(stay)
  check()
  const isGuest = room !== stay.room && !cabinContact(room)?.mucJoined
  if (room !== stay.room) {
    const pin = await roomPin(room)
    check()
    await joinMusicRoomMuc(room, pin)
    try {
      check()
    } catch (error) {
      if (isGuest) leaveMusicRoomMuc(room).catch(() => {})
      throw error
    }
  }
  moveMusic(stay, room, isGuest)
  await takeOver()
}

/** From now on the user follows the music of that room. */
function moveMusic(stay: CabinStay, room: string, isGuest = false): void {
  stay.music.end()
  stay.music = cabinMusic(stay, room, { isGuest })
  stay.uploads = stay.uploads.filter(({ phase }) => phase === 'error') // the others were for that music
  stay.music.followPeople()
  changed()
}

async function takeOver(): Promise<void> {
  const { stay, music, check } = cabinContext()
  await unlockMusicContext()
  check()
  await claimMusic(music.party).catch((error: unknown) => {
    if (music.room !== stay.room || !hasHost(music.party)) throw error
  })
}

/** The cabin is gone: what played there is over, and the own one's music is heard again. */
export function dropHostedMusic(jid: string): void {
  const stay = cabinStay()
  const room = bareJid(jid)
  if (!stay || stay.music.room !== room || stay.room === room) return
  moveMusic(stay, stay.room)
}

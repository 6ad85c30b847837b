import { onTestFinished } from 'vitest'
import { type MusicRoomSnapshot, NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { cabinSession } from '@/cabins/ports'
import { joinMusicRoomMuc } from '@/cabins/rooms/cabinRooms'
import { accountReset } from '@/core/account/accountReset'
import { signal } from '@/core/signal'
import { plug } from '@/xmpp/testing/plug'

/** Stands in for the open cabin until the test ends: it enters a room and holds it. Its voice is what the test says. */
export function testCabinSession() {
  let snapshot = NO_CABIN
  const listeners = signal()
  const say = (change: Partial<MusicRoomSnapshot>) => {
    snapshot = { ...snapshot, ...change }
    listeners.tell()
  }
  plug(cabinSession.snapshot, () => snapshot)
  plug(cabinSession.on, listeners.subscribe)
  plug(cabinSession.open, async (room, roomName = '', pin) => {
    await joinMusicRoomMuc(room, pin)
    say({ room, roomName })
  })
  plug(cabinSession.close, async () => say(NO_CABIN))
  plug(cabinSession.leaveCabin, async () => {
    say(NO_CABIN)
    return true
  })
  onTestFinished(accountReset.join(() => say(NO_CABIN)))
  return { say }
}

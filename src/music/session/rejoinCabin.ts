import { roomPin } from '@/cabinmedia/ports'
import { nickOf } from '@/music/session/cabinPeople'
import { type CabinStay, cabinStay, isCabinOpen } from '@/music/session/cabinSession'
import { distrustRoster } from '@/music/voice/presenceCues'
import { captureSession } from '@/xmpp/client/captureSession'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { joinMuc } from '@/xmpp/rooms/joinRoom'
import { mucLost } from '@/xmpp/rooms/roomState'

/** The return over the current connection, which the voice and the session share. */
let running: { stay: CabinStay; client: XmppClient | null; rejoin: Promise<void> } | undefined

mucLost.subscribe((room) => {
  if (running?.stay.room === room) running = undefined
})

/** Brings the user back into the open cabin's room: once per connection, unless the room loses him again. */
export function rejoinRoom(room: string): Promise<void> {
  const stay = cabinStay()
  if (stay?.room !== room) return Promise.resolve()
  const { client } = captureSession()
  if (running?.stay === stay && running.client === client) return running.rejoin
  const rejoin = enterAgain(stay)
  running = { stay, client, rejoin }
  rejoin.catch(() => {
    if (running?.rejoin === rejoin) running = undefined
  })
  return rejoin
}

async function enterAgain(stay: CabinStay): Promise<void> {
  const { room, pin } = stay
  const { sameConnection } = captureSession()
  const check = () => {
    if (!isCabinOpen(stay) || !sameConnection()) throw new Error('Каюта или аккаунт сменились – действие отменено')
  }
  distrustRoster()
  const nick = nickOf(room)
  const password = pin ?? (await roomPin(room).catch(() => undefined))
  check()
  await joinMuc(room, { ...(nick && { nick }), ...(password && { password }) })
  check()
}

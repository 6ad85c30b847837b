import { isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { contactOf } from '@/core/session/contactOf'
import { captureSession } from '@/xmpp/client/captureSession'
import { joinMuc } from '@/xmpp/rooms/joinRoom'
import { mucLost } from '@/xmpp/rooms/roomState'

/** Status codes: the service shuts down, or can't reach the user. Nobody removed him. */
const LOST_CODES = ['332', '333']
/** Usually the connection breaks right after, and the next one joins all rooms anyway. */
const LINE_GOES_MS = 2000

export const isLoss = (codes: ReadonlySet<string | undefined>): boolean => LOST_CODES.some((code) => codes.has(code))

/** Joins a room again that lost the user, unless the connection breaks first. */
export function returnWhenLineStands(room: string): void {
  const { sameConnection } = captureSession()
  setTimeout(() => {
    const contact = contactOf(room)
    if (!sameConnection() || !contact || contact.mucJoined) return
    log.info('room', 'the service lost us – entering again', { room })
    mucLost.tell(room)
    if (!isCabinRoom(room))
      joinMuc(room, { nick: contact.mucNick }).catch((error: unknown) => log.warn('room', 'no return', { room, error }))
  }, LINE_GOES_MS)
}

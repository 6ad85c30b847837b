import { forgetRoom } from '@/cabins/catalog/roomCatalog'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import { keepStoredList, readStoredList } from '@/core/storedList'
import { captureSession } from '@/xmpp/client/captureSession'
import { destroyRoom, mucRoomIsGone } from '@/xmpp/rooms/lastingRooms'

/*
 * Rooms whose creation broke off before they were closed to strangers. They are noted before they exist, so that not
 * even the end of the page leaves one behind, and destroyed with the next connection.
 */

const keyOf = (account: string) => `tremzor.cabins.unfinished:${account}`

/** Those that are being made now by this page, each with what ends its lock. */
const running = new Map<string, () => void>()

/* The notes are every tab's. Whichever makes a room holds a lock meanwhile, which goes with it however it ends. */
const locks = (): LockManager | undefined => navigator.locks
const lockOf = (room: string) => `tremzor-making:${room}`

async function isMadeElsewhere(room: string): Promise<boolean> {
  const { held = [], pending = [] } = (await locks()?.query()) ?? {}
  return [...held, ...pending].some(({ name }) => name === lockOf(room))
}

function endMaking(room: string): void {
  running.get(room)?.()
  running.delete(room)
}

/** No refresh may enter it. */
export const isUnfinishedRoom = (jid: string): boolean =>
  readStoredList(keyOf(bareJid(useSession.getState().jid))).includes(bareJid(jid))

export function noteUnfinished(account: string, room: string): void {
  const made = new Promise<void>((resolve) => running.set(room, resolve))
  void locks()?.request(lockOf(room), () => made)
  keepStoredList(keyOf(account), [...readStoredList(keyOf(account)), room])
}

export function forgetUnfinished(account: string, room: string): void {
  endMaking(room)
  const left = readStoredList(keyOf(account)).filter((other) => other !== room)
  keepStoredList(keyOf(account), left) // a crash that brought it back would destroy a finished room
}

async function destroyUnfinished(account: string, room: string): Promise<void> {
  try {
    await destroyRoom(room)
  } catch (error) {
    if (!mucRoomIsGone(error)) {
      log.warn('room', 'an unfinished cabin stays until the next connection', { room, error })
      return
    }
  }
  await forgetRoom(room).catch((error: unknown) => log.warn('room', 'catalog forget failed', { error }))
  forgetUnfinished(account, room)
}

/** Ends a creation that failed: nothing of the room stays, or not beyond the account's next connection. */
export async function abandonRoom(account: string, room: string): Promise<void> {
  endMaking(room)
  if (bareJid(useSession.getState().jid) !== account) return
  useSession.getState().removeChatLocal(room)
  await destroyUnfinished(account, room)
}

/** Destroys what earlier connections and runs had to leave. */
async function destroyUnfinishedRooms(): Promise<void> {
  const { account, sameConnection } = captureSession()
  for (const room of readStoredList(keyOf(account))) {
    if (running.has(room) || (await isMadeElsewhere(room))) continue
    if (!sameConnection()) return
    if (!isUnfinishedRoom(room)) continue // another tab has just finished it
    useSession.getState().removeChatLocal(room)
    await destroyUnfinished(account, room)
    if (!sameConnection()) return
  }
}

let unsubscribe: (() => void) | undefined

/** Now, and with each connection from now on. */
export function watchForUnfinishedRooms(): void {
  unsubscribe?.()
  unsubscribe = useSession.subscribe((now, before) => {
    if (now.conn === 'online' && before.conn !== 'online') void destroyUnfinishedRooms()
  })
  if (useSession.getState().conn === 'online') void destroyUnfinishedRooms()
}

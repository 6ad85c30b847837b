import { loadRoomCatalog, pinIn } from '@/cabins/catalog/roomCatalog'
import type { RoomCatalog } from '@/cabins/catalog/sealedCatalog'
import type { DeviceSession } from '@/cabins/deviceSession'
import { isOwnCabin } from '@/cabins/invites/inviteEnvelope'
import { readCabinNames } from '@/cabins/invites/ownCabinNames'
import { isDoorClosed, noteRefused } from '@/cabins/list/closedDoors'
import { forgetCabin } from '@/cabins/list/forgetCabin'
import { knownCabins, nameCabins, setCircles } from '@/cabins/list/knownCabins'
import { listAction } from '@/cabins/list/listAction'
import { cabinSession } from '@/cabins/ports'
import { CabinEntryError, joinMusicRoomMuc, knownMusicRooms, NAMELESS_CABIN } from '@/cabins/rooms/cabinRooms'
import { isUnfinishedRoom } from '@/cabins/rooms/unfinishedRooms'
import { scanCabinBookmarks } from '@/cabins/service/bookmarkedCabins'
import { fetchCircleCabins, fetchPrivateCabins } from '@/cabins/service/serviceCabins'
import { fewAtOnce } from '@/core/fewAtOnce'
import { log } from '@/core/log/logger'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { captureSession, type SameConnection } from '@/xmpp/client/captureSession'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { mucRoomExists } from '@/xmpp/rooms/lastingRooms'
import { isCircleCabin } from '@/xmpp/rooms/roomJid'

const MOST_AT_ONCE = 8

/** Asks which circles have a cabin; false when that isn't known now. */
export async function refreshCircles({ sameConnection }: DeviceSession): Promise<boolean> {
  try {
    const circles = (await fetchCircleCabins()) ?? new Map<string, string>()
    if (!sameConnection()) return false
    setCircles(circles)
    const { room } = cabinSession.snapshot()
    if (room && isCircleCabin(room) && !circles.has(room)) await cabinSession.close()
    return sameConnection()
  } catch {
    // Who may enter a circle's cabin changes without us: an old list would promise too much.
    if (sameConnection()) setCircles(new Map())
    return false
  }
}

interface Pass extends DeviceSession {
  socket: XmppClient
  catalog?: RoomCatalog
  /** Something couldn't be read, asked or entered. */
  incomplete: boolean
}

const isThere = (room: string) => room === cabinSession.snapshot().room || Boolean(contactOf(room)?.mucJoined)

/** The room of every own cabin is entered, so that the list shows who is inside. */
async function visit(room: string, pass: Pass): Promise<void> {
  if (isThere(room) || isUnfinishedRoom(room)) return
  const exists = await mucRoomExists(room)
  pass.check()
  if (isThere(room)) return
  if (exists === null) pass.incomplete = true
  else if (!exists) {
    log.info('room', 'каюты на сервере нет – забываем', { room })
    await forgetCabin(room).catch((error: unknown) => log.warn('room', 'forget failed', { error }))
  } else if (!isDoorClosed(pass.socket, room)) {
    try {
      await joinMusicRoomMuc(room, pass.catalog && pinIn(pass.catalog, room))
    } catch (error) {
      if (error instanceof CabinEntryError && error.reason) noteRefused(pass.socket, room)
      else pass.incomplete = true
    }
  }
  pass.check()
}

async function readSources(pass: Pass): Promise<Set<string>> {
  const rooms = new Set<string>()
  const list = <T extends { jid: string }>(cabins: readonly T[]): T[] => {
    const own = cabins.filter(({ jid }) => isOwnCabin(jid) && !isUnfinishedRoom(jid))
    for (const { jid } of own) rooms.add(jid)
    return own
  }
  const orIncomplete = async <T>(source: Promise<T>): Promise<T | undefined> => {
    const answer = await source.catch((error: unknown) => {
      log.warn('room', 'a source of the cabin list failed', { error })
      pass.incomplete = true
      return undefined
    })
    pass.check()
    return answer
  }
  const asked = fetchPrivateCabins()
  asked.catch(() => {}) // looked at below

  const bookmarks = await orIncomplete(scanCabinBookmarks())
  if (bookmarks?.incomplete) pass.incomplete = true
  nameCabins(list(bookmarks?.rows ?? []))
  pass.catalog = await orIncomplete(loadRoomCatalog())
  nameCabins(list(pass.catalog?.rooms ?? []), () => true)
  nameCabins(list(knownMusicRooms()), (known) => known === NAMELESS_CABIN)
  void readCabinNames([...rooms].filter((room) => knownCabins.getState().names.get(room) === NAMELESS_CABIN))
  const listed = await orIncomplete(asked)
  if (listed !== undefined) {
    const privateRooms = [...(listed ?? [])].filter((room) => isOwnCabin(room) && !isUnfinishedRoom(room))
    knownCabins.setState({ privateRooms: new Set(privateRooms) })
  }
  return rooms
}

async function refreshOnce(action: DeviceSession): Promise<void> {
  const { socket, check } = action
  if (useSession.getState().conn !== 'online' || !socket) throw new Error('Нет связи с сервером кают')
  const pass: Pass = { ...action, socket, incomplete: false }
  const circles = refreshCircles(action)
  const rooms = await readSources(pass)
  await fewAtOnce(rooms, MOST_AT_ONCE, (room) => visit(room, pass))
  if (!(await circles)) pass.incomplete = true
  check()
  knownCabins.setState({ loaded: true })
  if (pass.incomplete) throw new Error('Список обновлён не полностью. Сохранённые каюты оставлены – попробуйте снова.')
}

interface Run {
  sameConnection: SameConnection
  /** Somebody asked while it ran: what it has read already may be old. */
  again: boolean
  done: Promise<void>
}

let running: Run | undefined

async function repeat(run: Run): Promise<void> {
  const action = listAction()
  do {
    run.again = false
    try {
      await refreshOnce(action)
      action.check()
    } catch (error) {
      action.check()
      if (!run.again) throw error
    }
  } while (run.again)
}

/** Reads the list anew. Those who ask at the same time share one run. */
export function refresh(): Promise<void> {
  if (running?.sameConnection()) {
    running.again = true
    return running.done
  }
  const run: Run = { sameConnection: captureSession().sameConnection, again: false, done: Promise.resolve() }
  running = run
  run.done = repeat(run).finally(() => {
    if (running === run) running = undefined
  })
  return run.done
}

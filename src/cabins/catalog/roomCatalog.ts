import {
  fetchServerCatalogBlob,
  isBlobUnsent,
  noteBlobSent,
  noteBlobUnsent,
  readCatalogBlob,
  sendCatalogBlob,
  writeCatalogBlob,
} from '@/cabins/catalog/catalogCopies'
import { catalogAccount, CatalogKeyUnreadable } from '@/cabins/catalog/catalogKey'
import {
  isFourDigitPin,
  type RoomCatalog,
  sealRoomCatalog,
  unsealRoomCatalog,
  withCatalogRoom,
  withoutCatalogRoom,
} from '@/cabins/catalog/sealedCatalog'
import { type DeviceSession, deviceSession } from '@/cabins/deviceSession'
import { perAccount } from '@/core/account/perAccount'
import { conditionOf, errorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { taskQueue } from '@/core/taskQueue'
import { captureSession } from '@/xmpp/client/captureSession'
import { isCircleCabin } from '@/xmpp/rooms/roomJid'

const CHANGED = 'Сеанс сменился – каталог не изменён'

interface CatalogSession extends DeviceSession {
  account: string
}

export function catalogSession(): CatalogSession {
  const session = deviceSession(CHANGED)
  const socket = session.socket?.status === 'online' ? session.socket : null // one that still signs in takes nothing
  return { ...session, socket, account: catalogAccount(session.local) }
}

/** They live for the run even when the catalog can't be written. */
const sessionRoomPins = new Map<string, string>()
const roomPinKey = (account: string, room: string) => `${account}:${bareJid(room)}`

/** For a cabin that may not reach the catalog. */
export function keepPinForRun(room: string, pin: string | undefined): void {
  if (isFourDigitPin(pin)) sessionRoomPins.set(roomPinKey(catalogAccount(), room), pin)
}

/** What a server says that has no copy. */
const HAS_NONE = ['item-not-found', 'service-unavailable', 'feature-not-implemented']

/** A failed answer of the server is "none" for whoever reads; an edit of nothing would replace what is there. */
async function serverBlob({ socket, check }: CatalogSession, forEdit: boolean): Promise<string> {
  if (!socket) return ''
  try {
    return await fetchServerCatalogBlob(socket)
  } catch (error) {
    check()
    log.info('room', 'каталога этого устройства ещё нет', { error: errorText(error) })
    if (forEdit && !HAS_NONE.includes(conditionOf(error))) throw error
    return ''
  }
}

async function load(session: CatalogSession, forEdit: boolean): Promise<RoomCatalog> {
  const { account, check } = session
  const local = readCatalogBlob(account)
  const fromServer = () => serverBlob(session, forEdit && !local)
  // The server's copy is older than one that it missed.
  const order = isBlobUnsent(account) ? [() => local, fromServer] : [fromServer, () => local]
  for (const read of order) {
    const sealed = await read()
    check()
    if (!sealed) continue
    try {
      const catalog = await unsealRoomCatalog(sealed, account)
      check()
      if (sealed !== local) writeCatalogBlob(account, sealed)
      return catalog
    } catch (error) {
      check()
      log.info('room', 'каталога этого устройства ещё нет', { error: errorText(error) })
      if (forEdit && error instanceof CatalogKeyUnreadable) throw error
    }
  }
  return { rooms: [] }
}

/** Empty when there is none or it can't be read now. */
export const loadRoomCatalog = async (): Promise<RoomCatalog> => load(catalogSession(), false)

async function save({ account, socket, check }: CatalogSession, catalog: RoomCatalog): Promise<void> {
  const sealed = await sealRoomCatalog(catalog, account)
  check()
  const wasUnsent = isBlobUnsent(account)
  const kept = noteBlobUnsent(account) && writeCatalogBlob(account, sealed)
  if (!kept && !wasUnsent) noteBlobSent(account)
  if (!socket) {
    if (!kept) throw new Error('Каталог не сохранился')
    return
  }
  try {
    await sendCatalogBlob(socket, sealed)
    check()
    noteBlobSent(account)
    log.info('room', 'каталог устройства записан шифротекстом', { rooms: catalog.rooms.length })
  } catch (error) {
    check()
    log.warn('room', 'catalog server save failed', { error })
    if (!kept) throw error
  }
}

/** Each edit reads the whole catalog first: two at once would lose one. */
const edits = perAccount(taskQueue)

/**
 * The change answers the same catalog when there is nothing to save. It may be asked again: a connection that breaks
 * meanwhile mustn't lose a name or a PIN, and only another account ends the edit.
 */
function editCatalog(change: (catalog: RoomCatalog) => RoomCatalog): Promise<void> {
  const { sameAccount } = captureSession()
  const edit = async (): Promise<void> => {
    if (!sameAccount()) throw new Error(CHANGED)
    const session = catalogSession()
    try {
      const catalog = await load(session, true)
      const changed = change(catalog)
      if (changed !== catalog) await save(session, changed)
      session.check()
    } catch (error) {
      if (session.sameConnection() || !sameAccount()) throw error
      await edit()
    }
  }
  return edits()(edit)
}

/** Adds what is known of a cabin: its name, somebody who was given access, its PIN. */
export async function rememberRoom(room: string, name?: string, member?: string, pin?: string): Promise<void> {
  const jid = bareJid(room)
  const pinKey = roomPinKey(catalogAccount(), jid)
  if (isFourDigitPin(pin)) sessionRoomPins.set(pinKey, pin)
  await editCatalog((catalog) => {
    const entry = catalog.rooms.find((other) => bareJid(other.jid) === jid)
    const members = [...(entry?.members ?? []), ...(member ? [bareJid(member)] : [])]
    const knownPin = isFourDigitPin(pin) ? pin : entry?.pin
    if (knownPin) sessionRoomPins.set(pinKey, knownPin)
    return withCatalogRoom(catalog, { jid, name: name || entry?.name || jid, members, pin: knownPin })
  })
}

export async function forgetRoom(room: string): Promise<void> {
  const pinKey = roomPinKey(catalogAccount(), room)
  let wasThere = false
  await editCatalog((catalog) => {
    const left = withoutCatalogRoom(catalog, room)
    if (left.rooms.length === catalog.rooms.length) return catalog
    wasThere = true
    return left
  })
  if (wasThere) sessionRoomPins.delete(pinKey)
}

/** Somebody lost his access. */
export async function dropRoomMember(room: string, member: string): Promise<void> {
  await editCatalog((catalog) => {
    const entry = catalog.rooms.find(({ jid }) => bareJid(jid) === bareJid(room))
    if (!entry) return catalog
    return withCatalogRoom(catalog, {
      ...entry,
      members: entry.members.filter((jid) => bareJid(jid) !== bareJid(member)),
    })
  })
}

const pinOfRun = (room: string) => sessionRoomPins.get(roomPinKey(catalogAccount(), room))

/** The PIN of this run first: it is the newer one where the catalog couldn't be written. */
export const pinIn = ({ rooms }: RoomCatalog, room: string): string | undefined =>
  pinOfRun(room) ?? rooms.find(({ jid }) => bareJid(jid) === bareJid(room))?.pin

export async function roomPin(room: string): Promise<string | undefined> {
  if (isCircleCabin(room)) return undefined
  return pinOfRun(room) ?? pinIn(await loadRoomCatalog(), room)
}

import { makeId } from '@/core/ids'
import { bareJid, CABIN_ROOM_PREFIX } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { wireText } from '@/core/protocol/wireText'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { ensureContact } from '@/xmpp/roster/roster'
import { upsertBookmark } from '@/xmpp/rooms/bookmarks'
import { joinMuc } from '@/xmpp/rooms/joinRoom'
import { rememberRoomKind } from '@/xmpp/rooms/madeChannels'
import { mucServiceHost } from '@/xmpp/rooms/roomJid'

export const QUOTA_CHANNELS = 1
export const QUOTA_GROUPS = 3

export function countMyCreatedRooms(): { groups: number; channels: number } {
  const kinds = useSession.getState().contacts.map(({ kind }) => kind)
  return {
    groups: kinds.filter((kind) => kind === 'group').length,
    channels: kinds.filter((kind) => kind === 'channel').length,
  }
}

function localPartOf(name: string): string {
  const local = name
    .toLowerCase()
    .replace(/[^a-z0-9а-яё_-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 40)
  // A name like a cabin's would make the group one.
  return local.startsWith(CABIN_ROOM_PREFIX) ? `group-${local}` : local || `room-${Date.now().toString(36)}`
}

/** A new room is locked and hides who is in it, so that nobody could encrypt for the others. */
const configuring = new Map<string, Promise<void>>()

async function configure(room: string): Promise<void> {
  const field = (name: string, value: string) => xml('field', { var: name }, xml('value', {}, value))
  const form = xml(
    'x',
    { xmlns: NS.DATA_FORMS, type: 'submit' },
    field('FORM_TYPE', 'http://jabber.org/protocol/muc#roomconfig'),
    field('muc#roomconfig_persistentroom', '1'),
    field('muc#roomconfig_whois', 'anyone'),
    field('muc#roomconfig_publicroom', '0'), // its address is its name: whoever lists the rooms could enter it
  )
  const query = xml('query', { xmlns: NS.MUC_OWNER }, form)
  try {
    await getXmpp()?.iqCaller.request(xml('iq', { type: 'set', to: room, id: makeId('own') }, query))
  } catch (error) {
    log.warn('room', 'new room refused its configuration', { room, error })
  }
}

/** The server says that our join made the room. */
export function configureNewRoom(room: string): void {
  configuring.set(
    room,
    configure(room).finally(() => configuring.delete(room)),
  )
}

export async function setMucSubject(room: string, subject: string): Promise<void> {
  const message = { type: 'groupchat', to: bareJid(room), id: makeId('subj') }
  await getXmpp()?.send(xml('message', message, xml('subject', {}, subject)))
}

/** Makes a room of that name, or joins it when it exists. */
export async function createMucRoom(typedName: string, kind: 'group' | 'channel' = 'group'): Promise<string> {
  const name = wireText(typedName).trim()
  if (!name) throw new Error('Укажите название')
  const room = `${localPartOf(name)}@${mucServiceHost()}`
  const { groups, channels } = countMyCreatedRooms()
  if (kind === 'channel' && channels >= QUOTA_CHANNELS) throw new Error('Лимит: не больше 1 канала')
  if (kind === 'group' && groups >= QUOTA_GROUPS) throw new Error('Лимит: не больше 3 чатов/групп')
  const client = getXmpp()
  await joinMuc(room)
  // The name can belong to a room of other people's, which has said no by now.
  if (!findContact(useSession.getState().contacts, room)?.mucJoined) {
    useSession.getState().removeChatLocal(room)
    if (getXmpp() !== client) throw new Error('Связь прервалась. Попробуйте ещё раз.')
    throw new Error('Группа с таким названием уже есть, и она закрыта. Выберите другое название.')
  }
  await configuring.get(room)
  ensureContact(room, { name, kind, mucRole: kind })
  rememberRoomKind(room, kind)
  await setMucSubject(room, name).catch((error: unknown) => log.warn('room', 'muc configure title failed', { error }))
  await upsertBookmark(room, name, true).catch((error: unknown) => log.warn('room', 'bookmark save failed', { error }))
  return room
}

const GONE = ['item-not-found', 'gone']

export const mucRoomIsGone = (error: unknown): boolean =>
  error instanceof Error && GONE.includes((error as { condition?: string }).condition ?? '')

/** Null when nobody could tell. */
export async function mucRoomExists(room: string): Promise<boolean | null> {
  const client = getXmpp()
  if (!client) return null
  const query = xml('query', { xmlns: NS.DISCO_INFO })
  try {
    await client.iqCaller.request(xml('iq', { type: 'get', to: bareJid(room), id: makeId('rinf') }, query))
    return true
  } catch (error) {
    return mucRoomIsGone(error) ? false : null
  }
}

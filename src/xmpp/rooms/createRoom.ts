import { confirmAction } from '@/core/ask/confirm'
import { givenName } from '@/core/chatprefs/chatName'
import { makeId } from '@/core/ids'
import { bareJid, exactLocalPartOf, isTitleOf, localPart, localPartOf, titleByAddress } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { wireText } from '@/core/protocol/wireText'
import { otherSpellings } from '@/core/searchForm'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { captureSession, LINE_BROKE } from '@/xmpp/client/captureSession'
import { xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { ensureContact } from '@/xmpp/roster/roster'
import { enterAgain, upsertBookmark } from '@/xmpp/rooms/bookmarks'
import { joinMuc } from '@/xmpp/rooms/joinRoom'
import { forgetLasting, givenTitle, mucRoomExists } from '@/xmpp/rooms/lastingRooms'
import { rememberRoomKind } from '@/xmpp/rooms/madeChannels'
import { mucServiceHost } from '@/xmpp/rooms/roomJid'
import { mucCreated, myMucAffiliation } from '@/xmpp/rooms/roomState'

export const QUOTA_CHANNELS = 1
export const QUOTA_GROUPS = 3

/** Those that the user founded: a friend's take no place among them. */
export function countMyCreatedRooms(): { groups: number; channels: number } {
  const mine = useSession.getState().contacts.filter(({ jid }) => myMucAffiliation(jid) === 'owner')
  return {
    groups: mine.filter(({ kind }) => kind === 'group').length,
    channels: mine.filter(({ kind }) => kind === 'channel').length,
  }
}

function checkQuota(kind: 'group' | 'channel'): void {
  const { groups, channels } = countMyCreatedRooms()
  if (kind === 'channel' && channels >= QUOTA_CHANNELS) throw new Error('Лимит: не больше 1 канала')
  if (kind === 'group' && groups >= QUOTA_GROUPS) throw new Error(`Лимит: не больше ${QUOTA_GROUPS} чатов/групп`)
}

/**
 * New rooms that are being configured. Until then a room is locked and hides its members' addresses, so that nobody
 * could encrypt for the others.
 */
const configuring = new Map<string, Promise<void>>()

async function configure(room: string): Promise<void> {
  const field = (name: string, value: string) => xml('field', { var: name }, xml('value', {}, value))
  const form = xml(
    'x',
    { xmlns: NS.DATA_FORMS, type: 'submit' },
    field('FORM_TYPE', 'http://jabber.org/protocol/muc#roomconfig'),
    field('muc#roomconfig_roomname', contactOf(room)?.name ?? ''), // for whoever is asked whether to enter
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

/** Configures a room that was created by joining it. */
export function configureNewRoom(room: string): void {
  configuring.set(
    room,
    configure(room).finally(() => configuring.delete(room)),
  )
}

async function setMucSubject(room: string, subject: string): Promise<void> {
  const message = { type: 'groupchat', to: bareJid(room), id: makeId('subj') }
  await getXmpp()?.send(xml('message', message, xml('subject', {}, subject)))
}

/**
 * Whoever comes while the user is away knows him by what the archive has of him. Until he reads or writes there, that is
 * this: a receipt for nothing but itself, which no program shows.
 */
async function leaveTrace(room: string): Promise<void> {
  const id = makeId('here')
  const received = xml('received', { xmlns: NS.CHAT_MARKERS, id })
  await getXmpp()?.send(
    xml('message', { type: 'groupchat', to: room, id }, received, xml('store', { xmlns: NS.HINTS })),
  )
}

/** Joins a room that isn't listed, and answers whether that created it. A failure leaves the list unchanged. */
async function enterUnlisted(room: string, name: string, kind: 'group' | 'channel'): Promise<boolean> {
  const { sameAccount, sameConnection } = captureSession()
  const isListed = contactOf(room) !== undefined // another device may have listed it a moment ago
  let made = false
  const stopListening = mucCreated.subscribe((created) => (made ||= created === room))
  ensureContact(room, { name, kind, mucRole: kind })
  try {
    await joinMuc(room)
    if (contactOf(room)?.mucJoined) return made
    throw new Error(
      sameConnection() ? 'Группа с таким названием уже есть, и она закрыта. Выберите другое название.' : LINE_BROKE,
    )
  } catch (error) {
    if (!isListed && sameAccount()) useSession.getState().unlistRoom(room)
    throw error
  } finally {
    stopListening()
  }
}

/**
 * Where the room of that name is, or would be. Who has "Семья" and asks for "Семья 🎂" means another one, with other
 * people in it.
 */
async function addressOf(name: string): Promise<string> {
  const exact = exactLocalPartOf(name)
  const [room, another] = [localPartOf(name), exact].map((local) => `${local}@${mucServiceHost()}`) as [string, string]
  const known = contactOf(room)
  if (known) return [known.name, givenName(room)].some((title) => exactLocalPartOf(title) === exact) ? room : another
  return contactOf(another) || (await mucRoomExists(another)) ? another : room
}

async function lookFor(title: string) {
  const room = await addressOf(title)
  return { title, room, exists: contactOf(room) !== undefined || (await mucRoomExists(room)) }
}

/** The room of that name. Few people type the dots of "ё": where there is none, they mean one that differs by them. */
async function findRoom(name: string): ReturnType<typeof lookFor> {
  const typed = await lookFor(name)
  const isBesideOwn = localPart(typed.room) !== localPartOf(name) // as "Елка 🎂" for who has "Елка"
  if (typed.exists !== false || isBesideOwn) return typed
  const others = await Promise.all(otherSpellings(name).map(lookFor))
  return others.find(({ exists }) => exists !== false) ?? typed
}

/** What a room is called that the user isn't in: he may have typed more than its address tells. */
async function titleOf({ title, room }: { title: string; room: string }): Promise<string> {
  const given = await givenTitle(room)
  return isTitleOf(given, room) ? given : titleByAddress(title, room)
}

/**
 * Creates a room with that name, or opens the existing one. Answers its address; an empty one when the user declines to
 * join.
 */
export const createMucRoom = (name: string, kind: 'group' | 'channel' = 'group'): Promise<string> =>
  openRoomNamed(name, kind, true)

/** The same for a group that the user's friends have: where there is none, he doesn't want one of his own. */
export const enterGroupNamed = (name: string): Promise<string> => openRoomNamed(name, 'group', false)

async function openRoomNamed(typedName: string, kind: 'group' | 'channel', mayCreate: boolean): Promise<string> {
  const name = wireText(typedName).trim()
  if (!name) throw new Error('Укажите название')
  const found = await findRoom(name)
  const { room, exists } = found
  const known = contactOf(room)
  if (!known?.mucJoined) forgetLasting(room)
  if (known) {
    if (!known.mucJoined) enterAgain(known).catch(() => {}) // the chat shows why joining failed
    return room
  }
  if (exists === null) throw new Error(LINE_BROKE)
  if (!exists && !mayCreate) throw new Error(`Группы «${name}» нет. Спросите у друзей её точное название.`)
  if (!exists) checkQuota(kind)
  const title = exists ? await titleOf(found) : name
  const question = `Группа «${title}» уже есть. Войти? Её участники увидят ваше имя.`
  if (exists && !(await confirmAction(question, 'Войти', { wanted: !mayCreate }))) return ''
  const made = await enterUnlisted(room, title, kind)
  await configuring.get(room)
  rememberRoomKind(room, kind)
  if (made)
    await setMucSubject(room, title).catch((error: unknown) =>
      log.warn('room', 'muc configure title failed', { error }),
    )
  await leaveTrace(room).catch((error: unknown) => log.warn('room', 'no trace left', { room, error }))
  await upsertBookmark(room, contactOf(room)?.name ?? title, true).catch((error: unknown) =>
    log.warn('room', 'bookmark save failed', { error }),
  )
  return room
}

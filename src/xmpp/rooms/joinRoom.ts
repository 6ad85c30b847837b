/* XEP-0045: Multi-User Chat */

import { bareJid, isCabinRoom, localPart } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { expectRoomHistory, readMissedRoomMessages } from '@/xmpp/archive/roomCatchUp'
import { captureSession } from '@/xmpp/client/captureSession'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'
import { flushActiveTextOutbox } from '@/xmpp/outbox/textOutbox'
import { cabinPresence, flushFileOutbox } from '@/xmpp/ports'
import { CABIN_HISTORY } from '@/xmpp/rooms/cabinMemory'
import { ensureContact } from '@/xmpp/roster/roster'
import { noteLasting, noteReturn } from '@/xmpp/rooms/lastingRooms'
import { nickColorElement } from '@/xmpp/rooms/nickColor'
import { isCircleCabin, nickFromJid } from '@/xmpp/rooms/roomJid'
import { fetchMucRoster } from '@/xmpp/rooms/roomMembers'
import { markMucSendReady, noteLeaving, noteMucLeft } from '@/xmpp/rooms/roomState'

const HISTORY_WITHOUT_TIME = 40
const CONFIRM_MS = 8000
const LAST_NUMBER = 9

/** Running joins with their connection: one that waits on a dead connection must not count for the next. */
const runningJoins = new Map<string, { client: XmppClient | null; join: Promise<void> }>()

/** Time of the newest message that the room is known to have; 0 when there is none. */
export const lastRoomMessageTime = (room: string): number =>
  messagesWith(room).findLast(({ receipt }) => receipt !== 'sending' && receipt !== 'failed')?.ts ?? 0

/** From one second before the newest known message, so that none is missed. */
export const mucHistorySinceIso = (ts: number): string | null =>
  Number.isFinite(ts) && ts > 0 ? new Date(Math.max(0, ts - 1000)).toISOString() : null

function joinPresence(room: string, occupant: string, password: string | undefined): Element {
  const since = mucHistorySinceIso(lastRoomMessageTime(room))
  const most = isCabinRoom(room) ? CABIN_HISTORY : HISTORY_WITHOUT_TIME
  const history = xml('history', since ? { since } : { maxstanzas: String(most) })
  return xml(
    'presence',
    { to: occupant },
    xml('x', { xmlns: NS.MUC }, history, password && xml('password', {}, password)),
    nickColorElement(),
    ...cabinPresence.voiceExtras(room),
  )
}

/** Joins a circle's cabin. Rejects unless the server itself confirms our membership. */
function confirmCircleCabinJoin(client: XmppClient, occupant: string, presence: Element): Promise<void> {
  const localJid = getLocalJid()
  if (!localJid) return Promise.reject(new Error('Нет аккаунта'))
  const { sameConnection } = captureSession()
  return new Promise((resolve, reject) => {
    const settle = (failure?: string) => {
      clearTimeout(timer)
      client.removeListener('stanza', onStanza)
      if (failure) reject(new Error(failure))
      else resolve()
    }
    const onStanza = (stanza: Element) => {
      const { from, to, type } = stanza.attrs
      if (stanza.name !== 'presence' || from !== occupant || to !== localJid) return
      if (!sameConnection()) settle('Сеанс сменился')
      else if (type === 'error') settle('Сервер не подтвердил доступ к каюте круга')
      else if (!type || type === 'available') {
        const x = stanza.getChild('x', NS.MUC_USER)
        const self = x?.getChildren('status').some((status) => status.attrs.code === '110')
        if (self && x?.getChild('item')?.attrs.affiliation === 'member') settle()
      }
    }
    const timer = setTimeout(() => {
      settle('Сервер не подтвердил вход в каюту круга')
      if (sameConnection()) client.send(xml('presence', { type: 'unavailable', to: occupant })).catch(() => {})
    }, CONFIRM_MS)
    client.on('stanza', onStanza)
    client.send(presence).catch(() => settle('Нет связи с сервером кают'))
  })
}

interface JoinOptions {
  nick?: string
  password?: string
}

const isNickTaken = (room: string) => contactOf(room)?.mucAbsence === 'nick-taken'

/** Joins; when somebody else has the nick, with a number behind it. */
async function joinMucNow(room: string, options: JoinOptions): Promise<void> {
  const nick = options.nick || nickFromJid()
  const name = nick.replace(/ [2-9]$/, '') // without the number of an earlier join
  await enterAs(nick, room, options.password)
  for (let number = 2; number <= LAST_NUMBER && isNickTaken(room); number++)
    await enterAs(`${name} ${number}`, room, options.password)
}

async function enterAs(nick: string, room: string, password: string | undefined): Promise<void> {
  const { client, sameConnection } = captureSession()
  if (!client) throw new Error('Not connected')
  const occupant = `${room}/${nick}`
  const circle = isCircleCabin(room)
  const known = contactOf(room)
  ensureContact(room, { name: known?.name || localPart(room), kind: known?.kind ?? 'group', mucNick: nick })
  const session = useSession.getState()
  expectRoomHistory(room)
  noteReturn(room)
  const presence = joinPresence(room, occupant, password)
  if (!known?.mucJoined) session.resetMucLive(room)
  if (circle) {
    await confirmCircleCabinJoin(client, occupant, presence)
    if (!sameConnection()) throw new Error('Сеанс сменился')
  } else await client.send(presence)
  log.info('room', 'muc join', { room, nick })
  session.setMucJoined(room, true)
  await fetchMucRoster(room).catch((error: unknown) => log.warn('room', 'muc roster fetch failed', { error }))
  if (circle && (!sameConnection() || !contactOf(room)?.mucJoined))
    throw new Error('Доступ к каюте круга больше не подтверждён')
  if (!sameConnection() || !contactOf(room)?.mucJoined) return
  markMucSendReady(room)
  void flushActiveTextOutbox()
  flushFileOutbox().catch(() => {}) // sent again after the next join or connection
  if (isCabinRoom(room)) return
  void readMissedRoomMessages(room)
  void noteLasting(room)
}

/** Joins a room. Simultaneous callers share one join. */
export function joinMuc(jid: string, options: JoinOptions = {}): Promise<void> {
  const room = bareJid(jid)
  const client = getXmpp()
  const running = runningJoins.get(room)
  if (running?.client === client) return running.join
  const join = joinMucNow(room, options).finally(() => {
    if (runningJoins.get(room)?.join === join) runningJoins.delete(room)
  })
  runningJoins.set(room, { client, join })
  return join
}

/** Leaves a room; its nick is given where the contact is gone already. */
export async function leaveMuc(jid: string, nick?: string): Promise<void> {
  const room = bareJid(jid)
  const client = getXmpp()
  if (!client) return
  const own = nick || contactOf(room)?.mucNick || nickFromJid()
  noteLeaving(room)
  noteMucLeft(room)
  await client.send(xml('presence', { type: 'unavailable', to: `${room}/${own}` }))
  log.info('room', 'muc leave', { room })
}

/** Tells every joined room the colour that the user chose for his nick. */
export async function announceNickColor(): Promise<void> {
  const client = getXmpp()
  const color = nickColorElement()?.attrs.value
  for (const { jid, mucJoined, mucNick } of useSession.getState().contacts) {
    if (!mucJoined) continue
    const to = `${jid}/${mucNick || nickFromJid()}`
    const presence = xml('presence', { to }, nickColorElement(), ...cabinPresence.voiceExtras(jid))
    await client?.send(presence).catch(() => {}) // the next join tells it
  }
  log.info('room', 'nick color announced', { color })
}

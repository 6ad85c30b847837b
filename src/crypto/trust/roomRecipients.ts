import { announce } from '@/core/appBus'
import { bareJid } from '@/core/jid'
import { keptItems } from '@/core/decisionCopy'
import { parseJson } from '@/core/json'

/** Whom the user may let read him in one room: no family or club gets there. */
export const MAX_READERS = 256
const MAX_JID_LENGTH = 3071

export const isBareJid = (jid: unknown): jid is string =>
  typeof jid === 'string' && jid.length <= MAX_JID_LENGTH && /^[^\s@/]+@[^\s@/]+$/.test(jid)

const PREFIX = 'tremzor.omemo.roomRecipients.v1:'
const storageKey = (account: string, room: string) => `${PREFIX}${bareJid(account)}:${bareJid(room)}`

const distinctBare = (jids: readonly string[]) => [...new Set(jids.map(bareJid))]

const items = keptItems('tremzor.omemo.roomRecipients', PREFIX, (key) => {
  const [account = '', room = ''] = key.slice(PREFIX.length).split(':')
  announce('tremzor-room-recipients', { account, room, recipients: loadRoomRecipients(account, room) })
})

/** The people whom the user allowed to read this room's encrypted messages. An unreadable list allows nobody. */
export function loadRoomRecipients(account: string, room: string): string[] {
  if (!isBareJid(bareJid(account)) || !isBareJid(bareJid(room))) return []
  const list = parseJson(items.read(storageKey(account, room)) ?? '')
  return Array.isArray(list) && list.length <= MAX_READERS && list.every(isBareJid) ? list : []
}

/** The members whom the user hasn't allowed to read. That says nothing about their devices. */
export function unconfirmedRoomRecipients(account: string, room: string, members: readonly string[]): string[] {
  const allowed = new Set([bareJid(account), ...loadRoomRecipients(account, room)])
  return distinctBare(members).filter((member) => !allowed.has(member))
}

export function isConfirmedRoomRecipient(account: string, room: string, jid: string): boolean {
  return jid !== '' && unconfirmedRoomRecipients(account, room, [jid]).length === 0
}

/** Replaces the whole list. Throws with a text for the user when the list is unusable. */
export function saveRoomRecipients(account: string, room: string, recipients: readonly string[]): void {
  const list = distinctBare(recipients).toSorted()
  const valid = isBareJid(bareJid(account)) && isBareJid(bareJid(room)) && list.every(isBareJid)
  if (!valid || list.length > MAX_READERS) throw new Error('Не удалось проверить участников')
  const before = new Set(loadRoomRecipients(account, room))
  items.write(storageKey(account, room), JSON.stringify(list))
  announce('tremzor-room-recipients', {
    account: bareJid(account),
    room: bareJid(room),
    recipients: list.filter((jid) => !before.has(jid)),
  })
}

/** Lets one more person read. What was decided about the others stays. */
export const addRoomRecipient = (account: string, room: string, jid: string): void =>
  saveRoomRecipients(account, room, [...loadRoomRecipients(account, room), jid])

import { expect, test } from 'vitest'
import { chatStatus } from '@/chat/open/chatStatus'
import type { Contact } from '@/core/session/contact'
import type { ConnectionState } from '@/core/session/sessionState'

const friend = { jid: 'boris@kavinta.test', name: 'Борис', resources: ['phone'], chatState: 'paused' } as Contact
const group: Contact = {
  jid: 'hike@groups.kavinta.test',
  name: 'Поход',
  kind: 'group',
  mucOccupants: ['a', 'b'],
  mucOccupantJids: { a: 'anna@kavinta.test', b: 'boris@kavinta.test' },
}
const present = ['boris@kavinta.test']
const withAway = [...present, 'gleb@kavinta.test']

test.each<[string, Contact, ConnectionState, string]>([
  ['what a friend does', friend, 'online', 'набирал текст'],
  ['nothing of him without a line', friend, 'reconnecting', 'Переподключение…'],
  ['nor when none comes', friend, 'error', 'Нет связи'],
  ["a group's subject", { ...group, subject: 'В субботу' }, 'online', 'В субботу'],
  ['its people when the subject is but its name', { ...group, subject: 'Поход' }, 'online', '2 в группе'],
])('tells %s', (_what, contact, conn, status) => {
  const around = { saved: false, conn, allowed: new Set(present), refused: '' }
  expect(chatStatus(contact, contact.name, around)).toBe(status)
})

test.each([
  [withAway, 'Вера', 'вас не читают: Вера · 2 в группе · ещё 1 читает · В субботу'],
  [withAway, '', '2 в группе · ещё 1 читает · В субботу'],
  [present, 'Вера', 'вас не читают: Вера · 2 в группе · В субботу'],
])('who reads unseen, or is kept from it, is told before the subject', (readers, refused, status) => {
  const around = { saved: false, conn: 'online' as const, allowed: new Set(readers), refused }
  expect(chatStatus({ ...group, subject: 'В субботу' }, 'Наши', around)).toBe(status)
})

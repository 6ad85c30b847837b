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
const allowed = new Set(['boris@kavinta.test', 'gleb@kavinta.test'])

test.each<[string, Contact, ConnectionState, string]>([
  ['what a friend does', friend, 'online', 'набирал текст'],
  ['nothing of him without a line', friend, 'reconnecting', 'Переподключение…'],
  ['nor when none comes', friend, 'error', 'Нет связи'],
  ["a group's subject", { ...group, subject: 'В субботу' }, 'online', 'В субботу'],
  [
    'its people when the subject is but its name',
    { ...group, subject: 'Поход' },
    'online',
    '2 в группе · читают ещё 1 · вас не читают: Вера',
  ],
])('tells %s', (_what, contact, conn, status) => {
  expect(chatStatus(contact, contact.name, { saved: false, conn, allowed, refused: 'Вера' })).toBe(status)
})

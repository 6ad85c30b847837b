import { expect, test } from 'vitest'
import { xml } from '@/xmpp/client/createXmppClient'
import { shouldRosterRemove } from '@/xmpp/roster/contactChanges'
import { rosterItemToContact } from '@/xmpp/roster/roster'

test.each([
  [true, 'boris@kavinta.test', undefined],
  [true, 'boris@kavinta.test', { kind: 'chat' as const }],
  [false, 'anna@kavinta.test/phone', undefined],
  [false, 'family@groups.kavinta.test', { kind: 'group' as const }],
  [false, 'family@groups.kavinta.test', { mucNick: 'anna' }],
  [false, 'music-home@groups.kavinta.test', undefined],
  [false, 'kavinta.test', undefined],
])('whether the roster may hold it: %s for %s %o', (expected, jid, fields) => {
  const contact = fields && { jid, name: jid, ...fields }
  expect(shouldRosterRemove('anna@kavinta.test/desk', jid, contact)).toBe(expected)
})

test.each([
  [{ jid: 'boris@kavinta.test' }, ['  '], { jid: 'boris@kavinta.test', name: 'boris' }],
  [
    { jid: 'boris@kavinta.test', name: 'Борис', subscription: 'to' },
    [' Семья '],
    { jid: 'boris@kavinta.test', name: 'Борис', subscription: 'to', circles: ['Семья'] },
  ],
])('reads a roster item: %o', (attrs, groups, contact) => {
  const item = xml('item', { ...attrs }, ...groups.map((group) => xml('group', {}, group)))
  expect(rosterItemToContact(item)).toStrictEqual(contact)
})

import { expect, test } from 'vitest'
import { memberCount, memberRows } from '@/chat/open/memberRows'
import type { Contact } from '@/core/session/contact'

const room: Contact = {
  jid: 'trip@groups.a.test',
  name: 'Поход',
  kind: 'group',
  mucNick: 'Миша',
  mucMembers: [
    { jid: 'anna@a.test', nick: 'Аня', affiliation: 'owner' },
    { jid: 'egor@a.test', affiliation: 'member' },
    { jid: 'vera@a.test', nick: 'Вера', affiliation: 'member' },
  ],
  mucOccupants: ['Яна', 'Анна', 'Миша', 'Вера'],
  mucOccupantJids: { Анна: 'anna@a.test', Миша: 'me@a.test' },
}

test('members and those present are listed once each, whoever is there first', () => {
  const rows = memberRows(room, 'me@a.test').map(({ key, nick, online, isMe }) => [key, nick, online, isMe])
  expect(rows).toEqual([
    ['me@a.test', 'Миша', true, true],
    ['anna@a.test', 'Анна', true, false], // under the nick that she has now
    ['vera@a.test', 'Вера', true, false], // whose address the room hides
    ['nick:Яна', 'Яна', true, false],
    ['egor@a.test', 'egor', false, false],
  ])
})

test.each([
  [3, 5, '3 online / 5'],
  [4, 2, '4'],
  [0, 0, '0'],
])('%i present, %i members: %s', (present, members, text) => {
  const mucOccupants = Array.from({ length: present }, (_, i) => `n${i}`)
  const mucMembers = Array.from({ length: members }, (_, i) => ({ jid: `m${i}@a.test`, affiliation: 'member' }))
  expect(memberCount({ ...room, mucOccupants, mucMembers })).toBe(text)
})

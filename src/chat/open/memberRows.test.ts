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
    { jid: 'boris@a.test', nick: 'Боря', affiliation: 'member' },
  ],
  mucOccupants: ['Яна', 'Анна', 'Миша', 'Вера', 'Боря'],
  mucOccupantJids: { Анна: 'anna@a.test', Миша: 'me@a.test', Боря: 'eve@a.test' },
}

test('members, those present and those who read are listed once each, whoever is there first', () => {
  const rows = memberRows(room, 'me@a.test', new Set(['anna@a.test', 'gleb@a.test'])).map(
    ({ key, nick, online, isMe }) => [key, nick, online, isMe],
  )
  expect(rows).toEqual([
    ['me@a.test', 'Миша', true, true],
    ['anna@a.test', 'Анна', true, false], // under the nick that she has now
    ['eve@a.test', 'Боря', true, false], // under the name of somebody who is away
    ['vera@a.test', 'Вера', true, false], // whose address the room hides
    ['nick:Яна', 'Яна', true, false],
    ['boris@a.test', 'Боря', false, false],
    ['egor@a.test', 'egor', false, false],
    ['gleb@a.test', 'gleb', false, false], // who left and still reads
  ])
})

test('the number names everybody, and how many of them are there', () => {
  const count = (allowed: string[]) => memberCount(memberRows(room, 'me@a.test', new Set(allowed)))
  expect(count([])).toBe('5 online / 7')
  expect(count(['gleb@a.test'])).toBe('5 online / 8')
  expect(memberCount(memberRows({ ...room, mucMembers: [] }, 'me@a.test', new Set()))).toBe('5')
})

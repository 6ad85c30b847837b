import { expect, test } from 'vitest'
import type { DomvaraPosition } from '@/media/location/peoplePositions'
import { matchOccupantPin } from '@/media/map/matchPosition'
import { cabinEntries, contactEntries } from '@/media/map/peopleEntries'

const now = 1e12
const own = 'anna@kavinta.test'
const room = 'music-1@groups.kavinta.test'

const position = (key: string, more: Partial<DomvaraPosition> = {}): DomvaraPosition => ({
  key,
  jid: more.room ? '' : key,
  nick: key.split(/[@/]/).at(more.room ? -1 : 0)!,
  name: '',
  lat: 0,
  lon: 0,
  icon: 'planet',
  mine: false,
  sharing: true,
  ts: now,
  ...more,
})
const here = position(`${room}/Боря`, { room })
const there = position('music-2@groups.kavinta.test/Боря', { room: 'music-2@groups.kavinta.test' })
const contact = position('boris@kavinta.test', { nick: 'Боря' })
const stale = { ts: now - 91_000 }

test.each<[string, DomvaraPosition[], { nick: string; jid?: string; isMe?: boolean }, DomvaraPosition | undefined]>([
  ['by account', [here, contact], { nick: 'Другой', jid: 'Boris@kavinta.test' }, contact],
  ['by the place in the cabin before the mere nick', [contact, here], { nick: ' боря ' }, here],
  ['by the mere nick when there is nothing surer', [contact], { nick: 'Боря' }, contact],
  ['nobody from another cabin', [there], { nick: 'Боря' }, undefined],
  ['nobody with another account', [contact], { nick: 'Боря', jid: 'borya@kavinta.test' }, undefined],
  ['the fresh one', [{ ...contact, ...stale }, here], { nick: 'Боря', jid: contact.jid }, here],
  [
    'the newer one',
    [
      { ...here, ts: now - 5 },
      { ...here, name: 'new' },
    ],
    { nick: 'Боря' },
    { ...here, name: 'new' },
  ],
  [
    "never the user's own for somebody else",
    [position(own, { mine: true, nick: 'Боря' })],
    { nick: 'Боря' },
    undefined,
  ],
])('finds %s', (_case, positions, person, expected) => {
  expect(matchOccupantPin(positions, { isMe: false, ...person }, room, own, now)).toEqual(expected)
})

test('lists the user, his contacts, and whoever else is on the map', () => {
  const contacts = [
    { jid: 'boris@kavinta.test', name: 'Борис', subscription: 'both' },
    { jid: 'clara@kavinta.test', name: 'Клара', subscription: 'both' },
    { jid: 'stranger@kavinta.test', name: 'Чужой' },
    { jid: 'club@groups.kavinta.test', name: 'Клуб', kind: 'group' as const, subscription: 'both' },
  ]
  const positions = [here, { ...contact, ...stale }]
  const lines = contactEntries(contacts, { positions, own, now }).map(({ name, on }) => `${name} ${on}`)
  expect(lines).toEqual(['Вы false', 'Боря false', 'Клара false', 'Боря true'])
})

test('lists a contact once who is also seen from a cabin', () => {
  const contacts = [{ jid: contact.jid, name: 'Борис', subscription: 'both' }]
  const inCabin = { ...here, person: contact.jid }
  const pins = (...positions: DomvaraPosition[]) =>
    contactEntries(contacts, { positions, own, now }).flatMap(({ pin }) => (pin ? [pin] : []))
  expect(pins(inCabin, contact)).toEqual([contact])
  expect(pins(inCabin, { ...contact, ...stale })).toEqual([inCabin])
})

test('lists everybody in a cabin', () => {
  const people = [
    { nick: 'Аня', jid: own, isMe: true },
    { nick: 'Боря', isMe: false },
    { nick: 'Клара', isMe: false },
  ]
  const entries = cabinEntries(people, room, { positions: [here], own, now })
  expect(entries.map(({ key, name, on }) => [key, name, on])).toEqual([
    [own, 'Вы', false],
    [here.key, 'Боря', true],
    ['Клара', 'Клара', false],
  ])
})

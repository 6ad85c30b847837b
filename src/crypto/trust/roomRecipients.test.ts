// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test } from 'vitest'
import { onAnnounced } from '@/core/appBus'
import {
  isConfirmedRoomRecipient,
  loadRoomRecipients,
  saveRoomRecipients,
  unconfirmedRoomRecipients,
} from '@/crypto/trust/roomRecipients'

const ME = 'me@kavinta.test'
const ROOM = 'club@groups.kavinta.test'
const KEY = `tremzor.omemo.roomRecipients.v1:${ME}:${ROOM}`

const announced: string[][] = []
let stop = () => {}
beforeEach(() => {
  localStorage.clear()
  announced.length = 0
  stop = onAnnounced('tremzor-room-recipients', ({ recipients }) => announced.push(recipients))
})
afterEach(() => stop())

test('stores one sorted list per account and room and announces only the new people', () => {
  saveRoomRecipients(`${ME}/phone`, ROOM, ['Bob@kavinta.test', 'ann@kavinta.test/x', 'bob@kavinta.test'])
  saveRoomRecipients(ME, ROOM, ['bob@kavinta.test', 'ANN@kavinta.test'])
  saveRoomRecipients(ME, ROOM, ['bob@kavinta.test', 'eve@kavinta.test'])
  expect(localStorage.getItem(KEY)).toBe('["bob@kavinta.test","eve@kavinta.test"]')
  expect(announced).toEqual([['ann@kavinta.test', 'bob@kavinta.test'], [], ['eve@kavinta.test']])
})

test('everybody but the account itself waits for a confirmation', () => {
  saveRoomRecipients(ME, ROOM, ['bob@kavinta.test'])
  expect(
    unconfirmedRoomRecipients(ME, ROOM, [ME, 'Bob@kavinta.test/a', 'eve@kavinta.test', 'eve@kavinta.test/b']),
  ).toEqual(['eve@kavinta.test'])
  expect(isConfirmedRoomRecipient(ME, ROOM, `${ME}/x`)).toBe(true)
  expect(isConfirmedRoomRecipient('', ROOM, '')).toBe(false)
})

test.each(['not json', '{"bob@kavinta.test":1}', '["no-domain"]', '["a@b@c"]'])(
  'an unusable list confirms nobody: %s',
  (stored) => {
    localStorage.setItem(KEY, stored)
    expect(loadRoomRecipients(ME, ROOM)).toEqual([])
  },
)

test('refuses a list that names no person, and one of more than 256', () => {
  const people = Array.from({ length: 257 }, (_, i) => `p${i}@kavinta.test`)
  for (const list of [people, ['groups.kavinta.test'], ['a b@kavinta.test']])
    expect(() => saveRoomRecipients(ME, ROOM, list)).toThrow('Не удалось проверить участников')
  saveRoomRecipients(ME, ROOM, people.slice(1))
  expect(loadRoomRecipients(ME, ROOM)).toHaveLength(256)
})

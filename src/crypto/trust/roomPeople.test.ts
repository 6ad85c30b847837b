// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest'
import {
  forgetInRoom,
  meetInRoom,
  peopleToHandOver,
  refuseInRoom,
  roomPeople,
  takeRoomPeople,
} from '@/crypto/trust/roomPeople'
import { addRoomRecipient, saveRoomRecipients } from '@/crypto/trust/roomRecipients'

const [me, room] = ['anna@a.test', 'club@groups.a.test']
const [boris, clara, dima, eva] = ['boris@a.test', 'clara@a.test', 'dima@a.test', 'eva@a.test']
const people = () => Object.fromEntries(roomPeople(me, room))

beforeEach(() => localStorage.clear())

test('a "no" outlives whatever the person writes later, and only a "yes" ends it', () => {
  saveRoomRecipients(me, room, [boris, clara])
  refuseInRoom(me, room, [clara])
  for (const jid of [clara, dima, me, room.split('@')[0]!]) meetInRoom(me, room, jid)
  expect(people()).toEqual({ [boris]: 'allowed', [clara]: 'refused', [dima]: 'met' })
  addRoomRecipient(me, room, clara)
  expect(people()).toMatchObject({ [clara]: 'allowed' })
})

test('old texts of somebody who was put out don’t bring him back, new ones do', () => {
  saveRoomRecipients(me, room, [boris])
  forgetInRoom(me, room, [boris, eva])
  for (const jid of [boris, eva]) meetInRoom(me, room, jid, { isOld: true })
  expect(people()).toEqual({})
  meetInRoom(me, room, eva)
  expect(people()).toEqual({ [eva]: 'met' })
})

test('whoever was refused, put out and let in again is still refused', () => {
  for (const jid of [boris, clara]) refuseInRoom(me, room, [jid])
  addRoomRecipient(me, room, boris)
  forgetInRoom(me, room, [boris, clara])
  for (const jid of [boris, clara]) meetInRoom(me, room, jid)
  expect(people()).toEqual({ [boris]: 'met', [clara]: 'refused' })
})

test.each([
  { isOld: false, kept: 'refused' },
  { isOld: true, kept: 'allowed' },
])('another device hands over its "no" and asks about the rest (from a backup: $isOld)', ({ isOld, kept }) => {
  saveRoomRecipients(me, room, [boris, clara])
  refuseInRoom(me, room, [dima, clara])
  forgetInRoom(me, room, [eva])
  const record: unknown = JSON.parse(JSON.stringify(peopleToHandOver(me, room)))
  localStorage.clear()
  saveRoomRecipients(me, room, [clara])
  takeRoomPeople(me, room, record, { isOld })
  meetInRoom(me, room, eva, { isOld: true })
  expect(people()).toEqual({ [boris]: 'met', [dima]: 'refused', [clara]: kept })
})

test('a flood of strangers takes nobody’s "no" away', () => {
  refuseInRoom(me, room, [clara])
  for (let n = 0; n < 300; n++) meetInRoom(me, room, `spam${n}@a.test`)
  expect(people()).toMatchObject({ [clara]: 'refused', 'spam299@a.test': 'met' })
  expect(roomPeople(me, room).size).toBe(257)
})

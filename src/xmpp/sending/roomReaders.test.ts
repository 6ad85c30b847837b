import { afterEach, expect, test } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { roomRecipients } from '@/xmpp/ports'
import { awaitsApproval, roomReaders } from '@/xmpp/sending/roomReaders'
import { plug } from '@/xmpp/testing/plug'

const [anna, boris, vera, gleb] = ['anna', 'boris', 'vera', 'gleb'].map((name) => `${name}@kavinta.test`) as [
  string,
  string,
  string,
  string,
]

function enter(room: string, members: readonly string[]): void {
  const session = useSession.getState()
  session.setOnline(`${anna}/phone`)
  session.setContacts([{ jid: room, name: 'Комната', kind: 'group' }])
  session.setMucMembers(
    room,
    members.map((jid) => ({ jid, affiliation: 'member' })),
  )
}
afterEach(() => useSession.getState().reset())

test('whoever was let into a cabin but is not there holds no text back', () => {
  const cabin = 'music-1@groups.kavinta.test'
  enter(cabin, [anna, boris, vera])
  const session = useSession.getState()
  session.setMucOccupant(cabin, 'boris', true, `${boris}/phone`)
  expect(roomReaders(anna, cabin)).toEqual({ members: [boris], awayMembers: [vera] })
  session.setMucOccupant(cabin, 'boris', false)
  expect(roomReaders(anna, cabin)).toEqual({ members: [], awayMembers: [boris, vera] })
})

test('whoever was let into a cabin since keeps no text from those who are allowed; who was put out gets none', () => {
  const cabin = 'music-1@groups.kavinta.test'
  enter(cabin, [anna, boris, vera])
  useSession.getState().setMucOccupant(cabin, 'vera', true, `${vera}/phone`)
  plug(roomRecipients.load, () => [anna, boris, gleb])
  expect(roomReaders(anna, cabin)).toEqual({ members: [], awayMembers: [boris] })
})

test.each([
  { allowed: [], members: [boris, gleb], awayMembers: [] }, // encryption refuses, and the message waits
  { allowed: [anna], members: [boris, gleb], awayMembers: [] },
  { allowed: [anna, boris], members: [boris], awayMembers: [] },
  { allowed: [vera], members: [], awayMembers: [vera] },
])('in a group whom nobody allowed reads nothing, as soon as anybody is: $allowed', ({ allowed, ...readers }) => {
  const room = 'dacha@groups.kavinta.test'
  enter(room, [anna, boris, gleb])
  plug(roomRecipients.load, () => allowed)
  expect(roomReaders(anna, room)).toEqual(readers)
})

test.each([
  { room: 'dacha', away: [], allowed: [], waits: false },
  { room: 'dacha', away: [boris], allowed: [], waits: true }, // he came while the user was away, and went
  { room: 'dacha', away: [boris, vera], allowed: [anna, boris], waits: false },
  { room: 'music-1', away: [boris], allowed: [], waits: false }, // a cabin asks about those inside
])('a text waits for a word about people, not for people: $room, $away, $allowed', ({ waits, ...people }) => {
  const room = `${people.room}@groups.kavinta.test`
  enter(room, [anna])
  plug(roomRecipients.load, () => people.allowed)
  plug(roomRecipients.everybody, () => people.away)
  expect(awaitsApproval(anna, room)).toBe(waits)
})

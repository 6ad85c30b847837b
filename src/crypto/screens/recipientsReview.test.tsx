import { beforeEach, expect, test } from 'vitest'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { groupRecipientsReview } from '@/crypto/screens/recipientsReview'
import { forgetInRoom } from '@/crypto/trust/roomPeople'
import { loadRoomRecipients, saveRoomRecipients } from '@/crypto/trust/roomRecipients'
import { xml } from '@/xmpp/client/createXmppClient'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'
import { roomRecipients } from '@/xmpp/ports'
import { takeRemovalNews } from '@/xmpp/rooms/bannedPeople'
import { plug } from '@/xmpp/testing/plug'

const [anna, boris, dora, room] = ['anna@a.test', 'boris@a.test', 'dora@a.test', 'club@groups.a.test']
const cabin = 'music-1@groups.a.test'

beforeEach(() => {
  localStorage.clear()
  useSession.setState(useSession.getInitialState(), true)
  useSession.getState().setOnline(`${anna}/1`)
  setLocalJid(`${anna}/1`)
  useSession.getState().setContacts([room, cabin].map((jid) => ({ jid, name: 'Клуб', kind: 'group' })))
  for (const place of [room, cabin]) saveRoomRecipients(anna, place, [boris])
})

test('who is away keeps his keys when somebody new is allowed', () => {
  useSession.getState().setMucOccupant(room, 'Дора', true, `${dora}/1`)
  expect(groupRecipientsReview(anna, room).members.map(({ jid, word, away }) => [jid, word, away])).toEqual([
    [boris, 'allowed', true],
    [dora, 'met', false],
  ])
})

test.each([
  [room, '301', []],
  [room, '321', []],
  [cabin, '321', []],
  [`${room}/Мэл`, '301', [boris]],
  [room, '110', [boris]],
])('%s tells %s of somebody who is away', (from, code, left) => {
  plug(roomRecipients.forget, forgetInRoom)
  const x = xml(
    'x',
    { xmlns: 'http://jabber.org/protocol/muc#user' },
    xml('item', { jid: boris }),
    xml('status', { code }),
  )
  takeRemovalNews(xml('message', { from }, x))
  expect(loadRoomRecipients(anna, bareJid(from))).toEqual(left)
})

import { act } from 'react'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { groupRecipientsReview, useRecipientsApproval } from '@/crypto/screens/recipientsReview'
import { forgetInRoom } from '@/crypto/trust/roomPeople'
import { loadRoomRecipients, saveRoomRecipients } from '@/crypto/trust/roomRecipients'
import { mount } from '@/look/testing/mount'
import { xml } from '@/xmpp/client/createXmppClient'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'
import { roomRecipients } from '@/xmpp/ports'
import { takeRemovalNews } from '@/xmpp/rooms/bannedPeople'
import { plug } from '@/xmpp/testing/plug'

const [anna, boris, dora, vera] = ['anna@a.test', 'boris@a.test', 'dora@a.test', 'vera@a.test']
const room = 'club@groups.a.test'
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
    [dora, 'met', false],
    [boris, 'allowed', true],
  ])
})

test('who came while the question was open comes into it after the last decision, and never under the same finger', () => {
  let question!: ReturnType<typeof useRecipientsApproval>
  const Probe = () => {
    const asked = useRecipientsApproval(anna, room, '')
    return <i ref={() => void (question = asked)} />
  }
  onTestFinished(mount(<Probe />))
  const enter = (jid: string) => useSession.getState().setMucOccupant(room, jid, true, `${jid}/1`)
  const words = () => question.review?.members.map(({ jid, word }) => [jid, word])
  act(() => enter(dora))
  act(() => question.show())
  act(() => enter(vera))
  act(() => question.decide(dora, true))
  const asked = [
    [vera, 'met'],
    [boris, 'allowed'],
    [dora, 'allowed'],
  ]
  expect(words()).toEqual(asked)
  act(() => question.decide(vera, true))
  act(() => void question.approve())
  expect(words()).toEqual(asked)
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

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { NS } from '@/core/namespaces'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { holdMucStanza, retryPendingMucDecrypt } from '@/crypto/manager/heldGroupStanzas'
import { omemo } from '@/crypto/manager/managerState'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'
import { groupAuthorOf } from '@/xmpp/rooms/groupAuthor'
import { plugTexts } from '@/xmpp/testing/messaging'

const anna = 'anna@kavinta.test'
const room = 'club@groups.kavinta.test'

vi.mock('@/crypto/keys/workerOperations', async (load) => ({
  ...(await load<object>()),
  workerGetPinnedIdentities: async (_account: string, jid: string) =>
    jid.startsWith('boris') ? [{ deviceId: 7 }] : [],
}))

const { setOnline, setContacts, setMucOccupant } = useSession.getState()
const text = (id: string, ...more: Element[]) =>
  xml('message', { type: 'groupchat', from: `${room}/boris`, to: anna, id }, xml('body', {}, id), ...more)

beforeEach(() => {
  vi.useFakeTimers({ now: 10_000, toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  Object.assign(omemo, { account: anna, deviceId: 1, ready: true })
  useChatPrefs.setState(useChatPrefs.getInitialState())
  useSession.getState().reset()
  setOnline(`${anna}/1`)
  setLocalJid(`${anna}/1`)
})

test('a group text that waited for its sender stands before those that came after it', async () => {
  setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna', mucJoined: true }])
  holdMucStanza(text('first'), { occasion: 'live' })
  vi.setSystemTime(15_000)
  setMucOccupant(room, 'boris', true, 'boris@kavinta.test/phone')
  await handleChatMessage(text('second'))
  vi.setSystemTime(20_000)
  await retryPendingMucDecrypt()
  expect(messagesWith(room).map(({ id }) => id)).toEqual(['first', 'second'])
})

test('a group text that comes between the connection and the join is news once the room repeats it', async () => {
  setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  holdMucStanza(text('six'), { occasion: 'live' })
  setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna', mucJoined: true }])
  setMucOccupant(room, 'boris', true, 'boris@kavinta.test/phone')
  await retryPendingMucDecrypt()
  expect(messagesWith(room)).toEqual([])
  const sent = xml('delay', { xmlns: NS.DELAY, from: room, stamp: new Date(10_000).toISOString() })
  await handleChatMessage(text('six', sent))
  expect(findContact(useSession.getState().contacts, room)?.unread).toBe(1)
})

test('a cabin’s text by somebody who had left before one first came is known by his device’s key alone', async () => {
  const cabin = 'music-1@groups.kavinta.test'
  setContacts([{ jid: cabin, name: 'Каюта', kind: 'group', mucNick: 'anna', mucJoined: true }])
  const isBoriss = (message: Element) => groupAuthorOf(message) === 'boris@kavinta.test' && message.attrs.id === 'true'
  plugTexts(async (message) => (isBoriss(message) ? 'Ключ у соседки' : null))
  for (const [id, sid] of Object.entries({ true: '7', forged: '7', unknown: '8' })) {
    const sealed = xml('encrypted', { xmlns: NS.OMEMO }, xml('header', { sid }), xml('payload', {}, 'x'))
    const occupant = xml('occupant-id', { xmlns: NS.OCCUPANT_ID, id: 'never met' })
    const message = xml('message', { type: 'groupchat', from: `${cabin}/boris`, to: anna, id }, sealed, occupant)
    holdMucStanza(message, { occasion: 'missed', stamp: 5000 })
  }
  await retryPendingMucDecrypt()
  expect(messagesWith(cabin)).toEqual([])
  const people = ['boris@kavinta.test', 'eva@kavinta.test'].map((jid) => ({ jid, affiliation: 'member' }))
  useSession.getState().setMucMembers(cabin, people)
  await retryPendingMucDecrypt()
  expect(messagesWith(cabin)).toMatchObject([{ body: 'Ключ у соседки', authenticatedSender: 'boris@kavinta.test' }])
})

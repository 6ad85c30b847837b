import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { findStoredMessage, messagesWith } from '@/core/session/storedMessages'
import { useSettings } from '@/core/settings/settingsStore'
import { catchUpArchive } from '@/xmpp/archive/archiveCatchUp'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { callsWhileAway, encryption, type StoredCall } from '@/xmpp/ports'
import { upsertBookmark } from '@/xmpp/rooms/bookmarks'
import { joinMuc } from '@/xmpp/rooms/joinRoom'
import { sendChatMessage } from '@/xmpp/sending/sendText'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { plugMessaging, sealed } from '@/xmpp/testing/messaging'
import { plug } from '@/xmpp/testing/plug'
import { connectPeer, control, makePeople, type Peer, type Person, serviceUrl } from '@/xmpp/testing/people'

beforeEach(() => {
  useSettings.getState().patch({ xmppWsUrl: serviceUrl })
  plugMessaging()
})
afterEach(async () => {
  await disconnectXmpp()
  localStorage.clear()
  useSession.getState().reset()
})

const signIn = ({ name, password }: Person) => connectXmpp({ user: name, password })
const unreadIn = (chat: string) => findContact(useSession.getState().contacts, chat)?.unread ?? 0
const write = (peer: Peer, to: string, id: string, type = 'chat') =>
  peer.client.send(xml('message', { type, to, id }, ...sealed(`Текст ${id}`)))

test('what a friend read and wrote meanwhile shows on return', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  await signIn(anna!)
  await catchUpArchive()
  expect(await sendChatMessage(boris!.jid, 'Привет')).toBe('sent')
  const { id } = messagesWith(boris!.jid)[0]!
  await disconnectXmpp()

  const friend = await connectPeer(boris!)
  await friend.client.send(
    xml(
      'message',
      { type: 'chat', to: anna!.jid },
      xml('displayed', { xmlns: NS.CHAT_MARKERS, id }),
      xml('store', { xmlns: NS.HINTS }),
    ),
  )
  await write(friend, anna!.jid, 'b1')
  await signIn(anna!)
  await vi.waitFor(() => expect(messagesWith(boris!.jid)).toHaveLength(2))
  expect(findStoredMessage(boris!.jid, id)?.receipt).toBe('displayed')
  expect(findStoredMessage(boris!.jid, 'b1')?.body).toBe('Текст b1')
  expect(unreadIn(boris!.jid)).toBe(1)
})

test('whoever comes out of a tunnel hears of what he hasn’t read elsewhere; after a start the list alone tells it', async () => {
  const told: string[] = []
  const notifyShow = ({ body = '' }) => Promise.resolve({ ok: told.push(body) > 0 })
  window.tremzorchat = { platform: 'win32', notifyShow }
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  onTestFinished(() => {
    delete window.tremzorchat
  })
  const [anna, boris, clara] = await makePeople('anna', 'boris', 'clara')
  const room = `поход-${anna!.name}@groups.${anna!.jid.split('@')[1]}`
  const [phone, friend, other] = await Promise.all([connectPeer(anna!), connectPeer(boris!), connectPeer(clara!)])
  await friend.client.send(xml('presence', { to: `${room}/Боря` }, xml('x', { xmlns: NS.MUC })))
  await phone.client.iqCaller.get(xml('query', { xmlns: 'jabber:iq:roster' })) // the server knows that it is there
  await write(other, anna!.jid, 'early')
  await phone.receives(({ attrs }) => attrs.id === 'early')
  await signIn(anna!)
  await joinMuc(room)
  await upsertBookmark(room, 'Поход', true)
  await catchUpArchive()
  const caughtUpAt = Date.now()
  await expect.poll(() => Date.now() - caughtUpAt).toBeGreaterThan(1000) // the archive tells whole seconds

  await control('kick', useSession.getState().jid!)
  await write(other, anna!.jid, 'c1')
  await write(friend, anna!.jid, 'b1')
  await write(friend, room, 'g1', 'groupchat')
  const read = await phone.receives(({ attrs }) => attrs.id === 'c1')
  const mark = xml('displayed', { xmlns: NS.MDS_DISPLAYED }, read.getChild('stanza-id'))
  const publish = xml('publish', { node: NS.MDS_DISPLAYED }, xml('item', { id: clara!.jid }, mark))
  await phone.client.iqCaller.set(xml('pubsub', { xmlns: NS.PUBSUB }, publish))
  await expect.poll(() => told.toSorted(), { timeout: 15_000 }).toEqual([`${boris!.name}: Текст g1`, 'Текст b1'])
})

test('a server that was told to archive nothing does so again with the next connection', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const thief = await connectPeer(anna!, 'thief')
  await thief.client.iqCaller.set(xml('prefs', { xmlns: NS.MAM, default: 'never' }, xml('always'), xml('never')))
  await signIn(anna!)
  const prefs = () => thief.client.iqCaller.get(xml('prefs', { xmlns: NS.MAM }))
  await vi.waitUntil(async () => (await prefs())?.attrs.default === 'always')
  await disconnectXmpp()
  await thief.client.stop()
  await write(await connectPeer(boris!), anna!.jid, 'b1')
  await signIn(anna!)
  await vi.waitFor(() => expect(messagesWith(boris!.jid)).toHaveLength(1))
})

test('a text that the server gives back is not sent, whatever the archive holds', async () => {
  const [anna] = await makePeople('anna')
  const nobody = anna!.jid.replace('anna', 'nobody')
  await signIn(anna!)
  await catchUpArchive()
  expect(await sendChatMessage(nobody, 'Привет')).toBe('failed')
  expect(messagesWith(nobody)).toMatchObject([{ receipt: 'failed', sendError: 'Не отправилось' }])
  expect((await catchUpArchive()).pages).toBe(1)
  expect(messagesWith(nobody)).toMatchObject([{ receipt: 'failed' }])
})

test('a group keeps everything for whoever was away, also what a moderator removed', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const room = `поход-${anna!.name}@groups.${anna!.jid.split('@')[1]}`
  const friend = await connectPeer(boris!)
  await friend.client.send(xml('presence', { to: `${room}/Боря` }, xml('x', { xmlns: NS.MUC })))
  await signIn(anna!)
  await joinMuc(room)
  await upsertBookmark(room, 'Поход', true)
  await write(friend, room, 'first', 'groupchat')
  await vi.waitFor(() => expect(messagesWith(room)).toHaveLength(1))
  useSession.getState().markRead(room)
  const { ts, stanzaIds } = messagesWith(room)[0]!
  await expect.poll(() => Date.now() - ts).toBeGreaterThan(1000) // the archive tells whole seconds
  await control('kick', anna!.jid)

  for (let n = 1; n <= 50; n++) await write(friend, room, `g${n}`, 'groupchat')
  const retract = xml('retract', { xmlns: NS.RETRACT })
  await friend.client.iqCaller.set(xml('moderate', { xmlns: NS.MODERATE, id: stanzaIds![0]!.id }, retract), room)
  await vi.waitFor(() => expect(messagesWith(room)).toHaveLength(51), 10_000)
  expect(messagesWith(room)[0]).toMatchObject({ id: 'first', retracted: true })
  await vi.waitFor(() => expect(unreadIn(room)).toBe(50), 10_000)

  useSession.getState().reset() // as a new page finds it
  await signIn(anna!)
  await vi.waitFor(() => expect(messagesWith(room).length).toBeGreaterThan(38), 10_000)
  expect(unreadIn(room)).toBe(50)
})

test('of what was said of calls meanwhile, only the invitations tell that somebody called, and none of a refused device', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const told = vi.fn()
  plug(callsWhileAway, told)
  const refused = 13
  plug(encryption.isRefusedWriting, (_jid, device) => device === refused)
  await signIn(anna!)
  await catchUpArchive()
  await disconnectXmpp()

  const [friend, phone] = await Promise.all([connectPeer(boris!), connectPeer(anna!, 'phone')])
  const signal = async (peer: Peer, id: string, hints: Element[] = [], device = 1) => {
    const sealedCall = [xml('body'), xml('control', { xmlns: CONTROL_NS, kind: 'call' }), ...sealed('x')]
    const [body, kind, encrypted] = sealedCall
    encrypted!.getChild('header')!.attrs.sid = String(device)
    await peer.client.send(xml('message', { type: 'chat', to: anna!.jid, id }, body, kind, encrypted, ...hints))
    await peer.client.iqCaller.get(xml('query', { xmlns: 'jabber:iq:roster' })) // by the answer it is archived
  }
  const store = [xml('store', { xmlns: NS.HINTS })]
  await signal(friend, 'call1', store)
  await signal(friend, 'call2', store, refused)
  await signal(friend, 'm-ringing')
  await signal(phone, 'call1', store)
  // A program that is closed while the call may still ring hears of it the next time.
  for (const _start of ['first', 'second']) {
    told.mockClear()
    await signIn(anna!)
    await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith([]), 10_000)
    const kept = told.mock.calls.flatMap(([calls]) => (calls as StoredCall[]).map(({ from, id }) => `${from} ${id}`))
    expect(new Set(kept)).toEqual(new Set([`${friend.jid} call1`]))
    await catchUpArchive()
    await disconnectXmpp()
  }
})

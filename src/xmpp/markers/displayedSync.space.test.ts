import { afterEach, beforeEach, expect, test } from 'vitest'
import { NS } from '@/core/namespaces'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { findStoredMessage, messagesWith } from '@/core/session/storedMessages'
import { useSettings } from '@/core/settings/settingsStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { publishDisplayedMds } from '@/xmpp/markers/displayedSync'
import { tellHowFarRead } from '@/xmpp/markers/tellHowFarRead'
import { upsertBookmark } from '@/xmpp/rooms/bookmarks'
import { joinMuc } from '@/xmpp/rooms/joinRoom'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { plugMessaging, sealed } from '@/xmpp/testing/messaging'
import { connectPeer, control, makePeople, type Peer, type Person, serviceUrl } from '@/xmpp/testing/people'

const patiently = { timeout: 10_000 }

beforeEach(() => {
  useSettings.getState().patch({ xmppWsUrl: serviceUrl })
  plugMessaging()
})
afterEach(() => disconnectXmpp())

const signIn = ({ name, password }: Person) => connectXmpp({ user: name, password })
const unreadIn = (chat: string) => () => findContact(useSession.getState().contacts, chat)?.unread
const archiveId = (chat: string, id: string) => findStoredMessage(chat, id)!.stanzaIds![0]!.id

function readUpTo({ client }: Peer, chat: string, id: string) {
  const mark = xml('displayed', { xmlns: NS.MDS_DISPLAYED }, xml('stanza-id', { xmlns: NS.SID, id }))
  const publish = xml('publish', { node: NS.MDS_DISPLAYED }, xml('item', { id: chat }, mark))
  return client.iqCaller.set(xml('pubsub', { xmlns: NS.PUBSUB }, publish))
}

test('what one device has read is read on the other, and no contact can say so', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const [phone, friend] = await Promise.all([connectPeer(anna!), connectPeer(boris!)])
  await signIn(anna!)
  await friend.receives(({ attrs }) => attrs.from === useSession.getState().jid)
  for (const id of ['a', 'b', 'c'])
    await friend.client.send(xml('message', { type: 'chat', to: anna!.jid, id }, ...sealed(id)))
  await expect.poll(unreadIn(boris!.jid), patiently).toBe(3)

  await readUpTo(friend, boris!.jid, archiveId(boris!.jid, 'c'))
  await readUpTo(phone, boris!.jid, archiveId(boris!.jid, 'b'))
  await expect.poll(unreadIn(boris!.jid), patiently).toBe(1)

  await publishDisplayedMds(boris!.jid, archiveId(boris!.jid, 'c'))
  const items = xml('pubsub', { xmlns: NS.PUBSUB }, xml('items', { node: NS.MDS_DISPLAYED }))
  expect(String(await phone.client.iqCaller.get(items))).toContain(archiveId(boris!.jid, 'c'))
  await expect(friend.client.iqCaller.get(items, anna!.jid)).rejects.toMatchObject({ condition: 'forbidden' })
})

test('a group that was read elsewhere meanwhile counts only the rest', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const room = `поход-${anna!.jid.replace('@', '@groups.')}`
  const [phone, friend] = await Promise.all([connectPeer(anna!), connectPeer(boris!)])
  await friend.client.send(xml('presence', { to: `${room}/Боря` }, xml('x', { xmlns: NS.MUC })))
  const say = async (id: string) => {
    await friend.client.send(xml('message', { type: 'groupchat', to: room, id }, xml('body', {}, id)))
    return (await friend.receives(({ attrs }) => attrs.id === id)).getChild('stanza-id')!.attrs.id!
  }
  await signIn(anna!)
  await joinMuc(room)
  await upsertBookmark(room, 'Поход', true)
  await say('first')
  await expect.poll(unreadIn(room), patiently).toBe(1)
  await expect.poll(() => Date.now() - messagesWith(room)[0]!.ts, patiently).toBeGreaterThan(1000) // whole seconds

  await control('kick', useSession.getState().jid!)
  await say('second')
  await readUpTo(phone, room, await say('third'))
  await say('fourth')
  await expect.poll(() => messagesWith(room).length, patiently).toBe(4)
  await expect.poll(unreadIn(room), patiently).toBe(1)
})

test('what was read without a line is told once there is one, also after a restart', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const [phone, friend] = await Promise.all([connectPeer(anna!), connectPeer(boris!)])
  await signIn(anna!)
  await friend.receives(({ attrs }) => attrs.from === useSession.getState().jid)
  await friend.client.send(xml('message', { type: 'chat', to: anna!.jid, id: 'tunnel' }, ...sealed('Жду')))
  await expect.poll(unreadIn(boris!.jid), patiently).toBe(1)
  const read = archiveId(boris!.jid, 'tunnel')
  useSession.getState().setReconnecting()
  tellHowFarRead(boris!.jid)
  await expect.poll(() => localStorage.getItem(`tremzorchat-read-untold:${anna!.jid}`)).toContain('tunnel')

  await disconnectXmpp()
  useSession.getState().reset()
  await signIn(anna!)
  await friend.receives((stanza) => stanza.getChild('displayed', NS.CHAT_MARKERS)?.attrs.id === 'tunnel')
  const items = xml('pubsub', { xmlns: NS.PUBSUB }, xml('items', { node: NS.MDS_DISPLAYED }))
  await expect.poll(async () => String(await phone.client.iqCaller.get(items)), patiently).toContain(read)
  await expect.poll(() => localStorage.getItem(`tremzorchat-read-untold:${anna!.jid}`), patiently).toBeNull()
})

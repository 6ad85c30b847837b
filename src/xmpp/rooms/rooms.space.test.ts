import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useConfirmDialog } from '@/core/ask/confirm'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { NS } from '@/core/namespaces'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { eventTakers } from '@/xmpp/ports'
import { followBookmarks, loadBookmarksAndJoin, removeBookmark, upsertBookmark } from '@/xmpp/rooms/bookmarks'
import { createMucRoom, enterGroupNamed } from '@/xmpp/rooms/createRoom'
import { mucRoomExists } from '@/xmpp/rooms/lastingRooms'
import { joinMuc, leaveMuc } from '@/xmpp/rooms/joinRoom'
import { mucServiceHost } from '@/xmpp/rooms/roomJid'
import { handleMucPresence } from '@/xmpp/rooms/roomPresence'
import { isMucSendReady, mucSelfGone } from '@/xmpp/rooms/roomState'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { connectPeer, makePeople, serviceUrl } from '@/xmpp/testing/people'

beforeEach(() => useSettings.getState().patch({ xmppWsUrl: serviceUrl }))
afterEach(disconnectXmpp)

const contact = (room: string) => findContact(useSession.getState().contacts, room)
/** Whether the user is there, and why he isn't. */
const presenceIn = (room: string) => [contact(room)?.mucJoined, contact(room)?.mucAbsence]
const storage = (...entries: ReturnType<typeof xml>[]) =>
  xml('query', { xmlns: NS.PRIVATE }, xml('storage', { xmlns: NS.BOOKMARKS }, ...entries))

test('a new room is open, shows who is in it, and keeps its name', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  await connectXmpp({ user: anna!.name, password: anna!.password })
  const name = `Моя семья ${anna!.name}`
  const room = await createMucRoom(`${name}\u0007`) // a server ends the stream over such a character
  expect(room).toMatch(/^моя-семья-.*@groups\./)
  expect(await mucRoomExists(room)).toBe(true)

  const boriss = await connectPeer(boris!)
  await boriss.client.send(xml('presence', { to: `${room}/Борис` }, xml('x', { xmlns: NS.MUC })))
  await vi.waitFor(() => expect(contact(room)?.mucOccupantJids).toMatchObject({ Борис: boris!.jid }))
  expect(contact(room)).toMatchObject({ name, kind: 'group', mucJoined: true })
  expect(useSession.getState().getMucMemberBareJids(room)).toEqual([boris!.jid])

  await leaveMuc(room)
  await loadBookmarksAndJoin()
  expect(contact(room)).toMatchObject({ name, mucJoined: true })
})

test('who has a group and makes one whose name differs by a smiley gets another, which friends find by that name', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const name = `Семья ${anna!.name}`
  await connectXmpp({ user: anna!.name, password: anna!.password })
  const family = await createMucRoom(name)
  const surprise = await createMucRoom(`${name} 🎂`)
  expect(surprise).not.toBe(family)
  expect(contact(surprise)).toMatchObject({ name: `${name} 🎂`, mucJoined: true })
  useChatPrefs.getState().patch(family, { nickname: 'Наши!' })
  expect(await Promise.all([name.toLowerCase(), `${name}  🎂`].map((title) => createMucRoom(title)))).toEqual([
    family,
    surprise,
  ])
  await disconnectXmpp()

  await connectXmpp({ user: boris!.name, password: boris!.password })
  const entering = enterGroupNamed(`${name} 🎂`)
  await vi.waitFor(() => useConfirmDialog.getState()!.answer(true))
  expect(await entering).toBe(surprise)
})

test('whoever makes a group that a friend has with other dots or a smiley reads its own name, and comes into it', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const name = `Ёлка, ${anna!.name}!`
  await connectXmpp({ user: anna!.name, password: anna!.password })
  const room = await createMucRoom(name)
  await disconnectXmpp()

  await connectXmpp({ user: boris!.name, password: boris!.password })
  const creating = createMucRoom(`Елка ${anna!.name} 🎂`)
  await vi.waitFor(() => expect(useConfirmDialog.getState()?.message).toContain(`Группа «${name}» уже есть`))
  useConfirmDialog.getState()!.answer(true)
  expect(await creating).toBe(room)
  expect(contact(room)?.name).toBe(name)
})

test('whoever enters or leaves a group on one device does so on the other, without a new sign-in', async () => {
  const [anna] = await makePeople('anna')
  const phone = await connectPeer(anna!)
  await connectXmpp({ user: anna!.name, password: anna!.password })
  onTestFinished(eventTakers.join(followBookmarks))
  await loadBookmarksAndJoin()
  const room = `дача-${anna!.name}@${mucServiceHost()}`
  const retract = xml('retract', { node: NS.BOOKMARKS2, notify: 'true' }, xml('item', { id: room }))
  for (const _ of ['for the first time', 'again']) {
    await phone.client.iqCaller.set(storage(xml('conference', { jid: room, name: 'Дача', autojoin: 'true' })))
    await vi.waitFor(() => expect(contact(room)).toMatchObject({ name: 'Дача', kind: 'group', mucJoined: true }))
    await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true))
    await phone.client.iqCaller.set(xml('pubsub', { xmlns: NS.PUBSUB }, retract))
    await vi.waitFor(() => expect(presenceIn(room)).toEqual([false, 'gone']))
    expect(isMucSendReady(room)).toBe(false) // what is written there waits
  }
})

test('a group that was left on the phone says so here, also where the phone is out of it a moment earlier', async () => {
  const [anna] = await makePeople('anna')
  const phone = await connectPeer(anna!)
  await connectXmpp({ user: anna!.name, password: anna!.password })
  onTestFinished(eventTakers.join(followBookmarks))
  const room = await createMucRoom(`Двор ${anna!.name}`)
  await phone.client.send(xml('presence', { to: `${room}/${anna!.name}` }, xml('x', { xmlns: NS.MUC })))
  await upsertBookmark(room, 'Двор', true)
  await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true))
  const retract = xml('retract', { node: NS.BOOKMARKS2, notify: 'true' }, xml('item', { id: room }))
  const forgotten = phone.client.iqCaller.set(xml('pubsub', { xmlns: NS.PUBSUB }, retract))
  await phone.client.send(xml('presence', { type: 'unavailable', to: `${room}/${anna!.name}` }))
  await forgotten
  await vi.waitFor(() => expect(contact(room)?.mucOccupants).toEqual([]))
  expect(presenceIn(room)).toEqual([false, 'gone'])
})

test('whoever leaves a group and enters it again before it said goodbye is in it', async () => {
  const [anna] = await makePeople('anna')
  await connectXmpp({ user: anna!.name, password: anna!.password })
  const room = await createMucRoom(`Двор ${anna!.name}`)
  void leaveMuc(room)
  await joinMuc(room)
  expect([presenceIn(room), isMucSendReady(room)]).toEqual([[true, undefined], true])
})

test('a channel is still one when the program starts again', async () => {
  const [anna] = await makePeople('anna')
  await connectXmpp({ user: anna!.name, password: anna!.password })
  const room = await createMucRoom(`Вести ${anna!.name}`, 'channel')
  await leaveMuc(room)
  useSession.setState({ contacts: [] })
  await loadBookmarksAndJoin()
  expect(contact(room)).toMatchObject({ kind: 'channel', mucJoined: true })
})

test('a name that belongs to a closed room of other people is refused, and leaves nothing behind', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const room = `клуб-${boris!.name}@${mucServiceHost('kavinta.test')}`
  const boriss = await connectPeer(boris!)
  await boriss.client.send(xml('presence', { to: `${room}/Борис` }, xml('x', { xmlns: NS.MUC })))
  const field = (name: string, value: string) => xml('field', { var: name }, xml('value', {}, value))
  const kind = field('FORM_TYPE', 'http://jabber.org/protocol/muc#roomconfig')
  const form = xml('x', { xmlns: NS.DATA_FORMS, type: 'submit' }, kind, field('muc#roomconfig_membersonly', '1'))
  await boriss.client.iqCaller.set(xml('query', { xmlns: NS.MUC_OWNER }, form), room)

  await connectXmpp({ user: anna!.name, password: anna!.password })
  const entering = createMucRoom(`Клуб ${boris!.name}`)
  await vi.waitFor(() => useConfirmDialog.getState()!.answer(true))
  await expect(entering).rejects.toThrow('она закрыта')
  expect(contact(room)).toBeUndefined()
})

test.each(['двор', 'music'])(
  'two people with the same nick are both in the room, and neither writes as the other: %s',
  async (kind) => {
    const [anna, boris] = await makePeople('anna', 'boris')
    const room = `${kind}-${boris!.name}@${mucServiceHost('kavinta.test')}`
    const sun = await connectPeer(boris!)
    await sun.client.send(xml('presence', { to: `${room}/Солнышко` }, xml('x', { xmlns: NS.MUC })))
    await sun.receives(({ attrs }) => attrs.from === `${room}/Солнышко`)
    await connectXmpp({ user: anna!.name, password: anna!.password })
    await joinMuc(room, { nick: 'Солнышко' })
    expect(contact(room)).toMatchObject({ mucJoined: true, mucNick: 'Солнышко 2' })
    expect(presenceIn(room)).toEqual([true, undefined])
    expect(isMucSendReady(room)).toBe(true)

    await leaveMuc(room)
    const [vera] = await makePeople('vera')
    const moon = await connectPeer(vera!)
    await moon.client.send(xml('presence', { to: `${room}/Солнышко 2` }, xml('x', { xmlns: NS.MUC })))
    await moon.receives(({ attrs }) => attrs.from === `${room}/Солнышко 2` && attrs.type !== 'unavailable')
    await joinMuc(room, { nick: contact(room)?.mucNick })
    expect(contact(room)).toMatchObject({ mucJoined: true, mucNick: 'Солнышко 3' })
  },
)

test('whom the service loses over a line that stands was neither thrown out nor gone, and comes in again', async () => {
  const [anna] = await makePeople('anna')
  await connectXmpp({ user: anna!.name, password: anna!.password })
  const room = `двор-${anna!.name}@${mucServiceHost()}`
  await joinMuc(room, { nick: 'Аня' })
  await vi.waitFor(() => expect(contact(room)?.mucOccupants).toEqual(['Аня']))
  const gone = vi.fn()
  onTestFinished(mucSelfGone.subscribe(gone))
  const codes = ['110', '307', '333'].map((code) => xml('status', { code }))
  const x = xml('x', { xmlns: NS.MUC_USER }, xml('item', { affiliation: 'none', role: 'none' }), ...codes)
  handleMucPresence(xml('presence', { type: 'unavailable', from: `${room}/Аня` }, x))
  expect(presenceIn(room)).toEqual([false, 'gone'])
  await vi.waitFor(() => expect(presenceIn(room)).toEqual([true, undefined]), 5000)
  expect(gone).not.toHaveBeenCalled()
})

test('a group that its owner ended says so from then on, and nobody makes an empty one of its name', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const room = `двор-${boris!.name}@${mucServiceHost('kavinta.test')}`
  const owner = await connectPeer(boris!)
  await owner.client.send(xml('presence', { to: `${room}/Борис` }, xml('x', { xmlns: NS.MUC })))
  await owner.receives(({ attrs }) => attrs.from === `${room}/Борис`)
  const signIn = () => connectXmpp({ user: anna!.name, password: anna!.password })
  await signIn()
  await upsertBookmark(room, 'Двор', true)
  await disconnectXmpp()
  await signIn()
  await vi.waitFor(() => expect(contact(room)?.mucOccupants).toContain('Борис'))
  await owner.client.iqCaller.set(xml('query', { xmlns: NS.MUC_OWNER }, xml('destroy')), room)
  await vi.waitFor(() => expect(presenceIn(room)).toEqual([false, 'ended']))

  await removeBookmark(room) // the program did so itself; this waits for it
  useSession.getState().setMucAbsence(room, undefined) // as after a restart
  await loadBookmarksAndJoin()
  expect(presenceIn(room)).toEqual([false, 'ended'])
  expect(await mucRoomExists(room)).toBe(false)
})

test('whoever was away when his group ended learns it, instead of making an empty one; typing its name makes a new one', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const name = `Огород ${boris!.name}`
  const room = `огород-${boris!.name}@${mucServiceHost('kavinta.test')}`
  const owner = await connectPeer(boris!)
  await owner.client.send(xml('presence', { to: `${room}/Борис` }, xml('x', { xmlns: NS.MUC })))
  await owner.receives(({ attrs }) => attrs.from === `${room}/Борис`)
  const account = { user: anna!.name, password: anna!.password }
  await connectXmpp(account)
  await upsertBookmark(room, name, true)
  await loadBookmarksAndJoin()
  await vi.waitFor(() => expect(useChatPrefs.getState().get(room).lasting).toBe(true))
  await disconnectXmpp()
  await owner.client.iqCaller.set(xml('query', { xmlns: NS.MUC_OWNER }, xml('destroy')), room)

  await connectXmpp(account)
  await vi.waitFor(() => expect(presenceIn(room)).toEqual([false, 'missing']))
  await vi.waitFor(async () => expect(await mucRoomExists(room)).toBe(false))
  await removeBookmark(room) // the program does so itself; this waits for it
  useSession.getState().setMucAbsence(room, undefined) // as after a restart
  await loadBookmarksAndJoin()
  await vi.waitFor(() => expect(presenceIn(room)).toEqual([false, 'missing']))

  await createMucRoom(name)
  await vi.waitFor(() => expect(presenceIn(room)).toEqual([true, undefined]))
})

test('after a lost day nobody hears that the owner ended the group, who only removed the empty one', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const room = `сад-${boris!.name}@${mucServiceHost('kavinta.test')}`
  const first = await connectPeer(boris!)
  await first.client.send(xml('presence', { to: `${room}/Борис` }, xml('x', { xmlns: NS.MUC })))
  await first.receives(({ attrs }) => attrs.from === `${room}/Борис`)
  await connectXmpp({ user: anna!.name, password: anna!.password })
  useChatPrefs.getState().patch(room, { lasting: true })
  await joinMuc(room)
  await first.client.iqCaller.set(xml('query', { xmlns: NS.MUC_OWNER }, xml('destroy')), room)
  await vi.waitFor(() => expect(presenceIn(room)).toEqual([false, 'missing']))
})

test('whoever is thrown out learns it, whoever leaves does not, and another device of his changes nothing', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const room = `двор-${boris!.name}@${mucServiceHost('kavinta.test')}`
  const owner = await connectPeer(boris!)
  await owner.client.send(xml('presence', { to: `${room}/Борис` }, xml('x', { xmlns: NS.MUC })))
  await owner.receives(({ attrs }) => attrs.from === `${room}/Борис`)
  const phone = await connectPeer(anna!, 'phone')
  await connectXmpp({ user: anna!.name, password: anna!.password })
  await joinMuc(room, { nick: 'Аня' })
  const enter = (type?: string) =>
    phone.client.send(xml('presence', { to: `${room}/Аня`, type }, xml('x', { xmlns: NS.MUC })))
  await enter()
  await phone.receives(({ attrs }) => attrs.from === `${room}/Аня`)
  await enter('unavailable')
  await phone.receives(({ attrs }) => attrs.from === `${room}/Аня` && attrs.type === 'unavailable')

  const tell = (role: string) =>
    owner.client.iqCaller.set(xml('query', { xmlns: NS.MUC_ADMIN }, xml('item', { nick: 'Аня', role })), room)
  await tell('participant')
  expect(presenceIn(room)).toEqual([true, undefined])
  await tell('none')
  await expect.poll(() => presenceIn(room)).toEqual([false, 'removed'])
  await joinMuc(room, { nick: 'Аня' })
  expect(presenceIn(room)).toEqual([true, undefined])
  await leaveMuc(room)
  await owner.receives(({ attrs }) => attrs.from === `${room}/Аня` && attrs.type === 'unavailable')
  await tell('participant').catch(() => {})
  expect(presenceIn(room)).toEqual([false, undefined])
})

test('each device of a person hears that he was taken out of a cabin', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const room = `music-${boris!.name}@${mucServiceHost('kavinta.test')}`
  const owner = await connectPeer(boris!)
  await owner.client.send(xml('presence', { to: `${room}/Борис` }, xml('x', { xmlns: NS.MUC })))
  await owner.receives(({ attrs }) => attrs.from === `${room}/Борис`)
  const phone = await connectPeer(anna!, 'phone')
  await phone.client.send(xml('presence', { to: `${room}/Аня` }, xml('x', { xmlns: NS.MUC })))
  await phone.receives(({ attrs }) => attrs.from === `${room}/Аня`)
  await connectXmpp({ user: anna!.name, password: anna!.password })
  await joinMuc(room, { nick: 'Аня' })
  const kick = xml('query', { xmlns: NS.MUC_ADMIN }, xml('item', { nick: 'Аня', role: 'none' }))
  await owner.client.iqCaller.set(kick, room)
  await expect.poll(() => contact(room)?.mucJoined).toBe(false)
})

test('a join that its connection left unanswered does not keep the next connection out of the room', async () => {
  const [anna] = await makePeople('anna')
  const login = { user: anna!.name, password: anna!.password }
  const room = `дом-${anna!.name}@${mucServiceHost('kavinta.test')}`
  await connectXmpp(login)
  vi.spyOn(getXmpp()!.iqCaller, 'request').mockReturnValue(new Promise(() => {}))
  void joinMuc(room)
  await vi.waitUntil(() => contact(room)?.mucJoined)

  await connectXmpp(login)
  await joinMuc(room)
  expect(isMucSendReady(room)).toBe(true)
})

test('writing one bookmark leaves what other programs stored there', async () => {
  const [anna] = await makePeople('anna')
  await connectXmpp({ user: anna!.name, password: anna!.password })
  const secret = xml('conference', { jid: 'a@groups.test' }, xml('password', {}, 'тайна'))
  await getXmpp()!.iqCaller.set(storage(secret))

  await Promise.all([upsertBookmark('b@groups.test', 'Б', true), upsertBookmark('a@groups.test', 'А', false)])
  await removeBookmark('b@groups.test')
  const stored = (await getXmpp()!.iqCaller.get(storage()))!.getChild('storage')!
  expect(stored.getChildElements()).toHaveLength(1)
  expect(stored.getChild('conference')).toMatchObject({ attrs: { jid: 'a@groups.test', name: 'А', autojoin: 'false' } })
  expect(stored.getChild('conference')!.getChildText('password')).toBe('тайна')
})

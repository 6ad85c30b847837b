import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { followBookmarks, loadBookmarksAndJoin, removeBookmark, upsertBookmark } from '@/xmpp/rooms/bookmarks'
import { handleMucPresence } from '@/xmpp/rooms/roomPresence'
import { groupsByName, keepNames } from '@/xmpp/roster/keptNames'

const room = 'дача@groups.kavinta.test'
const silence = () => Promise.reject(new Error('timeout'))
const refusal = () => Promise.reject(Object.assign(new Error('no'), { condition: 'feature-not-implemented' }))
const nothing = () => Promise.resolve(xml('iq'))
const absence = () => useSession.getState().contacts[0]?.mucAbsence

let server: (request: Element) => Promise<Element> = nothing
const sent: Element[] = []
/** Which rooms were entered. */
const entered = () => sent.filter(({ attrs }) => attrs.type === undefined).map(({ attrs }) => bareJid(attrs.to))
const client = {
  iqCaller: { request: (request: Element) => server(request) },
  send: (stanza: Element) => Promise.resolve(void sent.push(stanza)),
  on() {},
  removeListener() {},
} as unknown as XmppClient

beforeEach(() => {
  vi.useFakeTimers()
  setXmpp({ ...client } as XmppClient)
  sent.length = 0
  useChatPrefs.setState({ byJid: {} })
  useSession.getState().setOnline('anna@kavinta.test/1')
  useSession.getState().setContacts([{ jid: room, name: 'Дача', kind: 'group' }])
})
afterEach(() => {
  setXmpp(null)
  useSession.getState().reset()
  vi.useRealTimers()
})

test.each([
  ['tells none', nothing],
  ['keeps none', refusal],
])('a listed group that nobody enters says so once the server %s, however late it answers', async (_, answer) => {
  server = silence
  await loadBookmarksAndJoin()
  expect(absence()).toBeUndefined()
  server = answer
  await vi.advanceTimersByTimeAsync(30_000)
  expect(absence()).toBe('gone')
})

test.each([
  ['goes off the list again', null, []],
  ['says so to whoever has opened it', room, ['gone']],
])('a group of the last run that another device has left meanwhile %s', async (_, activeJid, absences) => {
  keepNames('groups')
  const { reset, setOnline, setContacts } = useSession.getState()
  reset()
  setOnline('anna@kavinta.test/1')
  setContacts(groupsByName())
  onTestFinished(forgetAccountValues)
  expect(useSession.getState().contacts).toMatchObject([{ jid: room, name: 'Дача', kind: 'group' }])
  useSession.setState({ activeJid })
  server = nothing
  await loadBookmarksAndJoin()
  expect(useSession.getState().contacts.map(({ mucAbsence }) => mucAbsence)).toEqual(absences)
})

test('a group whose call was back before the keys is entered once more, but not with each reading', async () => {
  useSession.getState().setMucJoined(room, true)
  const conference = xml('conference', { jid: room, name: 'Дача', autojoin: 'true' })
  const storage = xml('query', { xmlns: NS.PRIVATE }, xml('storage', { xmlns: NS.BOOKMARKS }, conference))
  server = (request) => (request.getChild('query', NS.PRIVATE) ? Promise.resolve(xml('iq', {}, storage)) : silence())
  await loadBookmarksAndJoin()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(entered()).toEqual([room])
})

test.each([
  ['its list is on its way', (request: Element) => request.getChild('query', NS.PRIVATE)],
  ['it is being entered', ({ name }: Element) => name === 'presence'],
])('a group that another device leaves while %s is left here, too', async (_, isThatMoment) => {
  const conference = xml('conference', { jid: room, name: 'Дача', autojoin: 'true' })
  const storage = xml('query', { xmlns: NS.PRIVATE }, xml('storage', { xmlns: NS.BOOKMARKS }, conference))
  const items = xml('items', { node: NS.BOOKMARKS2 }, xml('retract', { id: room }))
  const left = xml('message', {}, xml('event', { xmlns: `${NS.PUBSUB}#event` }, items))
  const send = vi.fn((stanza: Element) => {
    if (isThatMoment(stanza)) followBookmarks(left) // before this device counts as joined
    return client.send(stanza)
  })
  setXmpp({ ...client, send } as unknown as XmppClient)
  server = (request) => {
    if (isThatMoment(request)) followBookmarks(left)
    return request.getChild('query', NS.PRIVATE) ? Promise.resolve(xml('iq', {}, storage)) : refusal()
  }
  await loadBookmarksAndJoin()
  expect([useSession.getState().contacts[0]?.mucJoined, absence()]).toEqual([false, 'gone'])
})

test('nobody leaves a group that has ended: the server would tell him its end again, for ever', async () => {
  const error = xml('error', { type: 'cancel' }, xml('gone', { xmlns: 'urn:ietf:params:xml:ns:xmpp-stanzas' }))
  handleMucPresence(xml('presence', { type: 'error', from: `${room}/user` }, error))
  await vi.advanceTimersByTimeAsync(100)
  expect(absence()).toBe('ended')
  expect(sent).toEqual([])
})

test('a group on a silent server holds up no other', async () => {
  const rooms = ['тихая@rooms.far.test', room]
  const conferences = rooms.map((jid) => xml('conference', { jid, autojoin: 'true' }))
  const storage = xml('query', { xmlns: NS.PRIVATE }, xml('storage', { xmlns: NS.BOOKMARKS }, ...conferences))
  server = (request) =>
    request.attrs.to === rooms[0]
      ? new Promise(() => {})
      : Promise.resolve(xml('iq', {}, request.attrs.to ? null : storage))
  void loadBookmarksAndJoin()
  await vi.advanceTimersByTimeAsync(100)
  expect(entered()).toEqual(rooms)
})

test('the list of chats is put in order once for all bookmarked groups, not for each of thousands', async () => {
  const conferences = ['а', 'б', 'в'].map((name) => xml('conference', { jid: `${name}@groups.kavinta.test` }))
  const storage = xml('query', { xmlns: NS.PRIVATE }, xml('storage', { xmlns: NS.BOOKMARKS }, ...conferences))
  server = (request) => Promise.resolve(xml('iq', {}, request.attrs.to ? null : storage))
  const { setContacts } = useSession.getState()
  const list = vi.fn(setContacts)
  useSession.setState({ setContacts: list })
  onTestFinished(() => useSession.setState({ setContacts }))
  await loadBookmarksAndJoin()
  expect(entered()).toHaveLength(3)
  expect(list).toHaveBeenCalledTimes(1)
})

test('whoever is in hundreds of groups enters them little by little, and a text goes out in between', async () => {
  const conferences = Array.from({ length: 60 }, (_, n) => xml('conference', { jid: `зал${n}@groups.kavinta.test` }))
  const storage = xml('query', { xmlns: NS.PRIVATE }, xml('storage', { xmlns: NS.BOOKMARKS }, ...conferences))
  server = (request) => Promise.resolve(xml('iq', {}, request.attrs.to ? null : storage))
  void loadBookmarksAndJoin()
  await vi.advanceTimersByTimeAsync(50)
  expect(entered()).toHaveLength(50)
  await vi.advanceTimersByTimeAsync(1000)
  expect(entered()).toHaveLength(60)
})

test('only a server that does not answer keeps a bookmark from being removed', async () => {
  server = refusal
  await removeBookmark(room)
  server = silence
  await expect(removeBookmark(room)).rejects.toThrow('timeout')
})

test('with so many rooms that their list takes more than one frame, single bookmarks are written', async () => {
  const conferences = Array.from({ length: 900 }, (_, n) =>
    xml('conference', { jid: `музыка-${n}@groups.kavinta.test`, name: 'Каюта', autojoin: 'true' }),
  )
  const storage = xml('query', { xmlns: NS.PRIVATE }, xml('storage', { xmlns: NS.BOOKMARKS }, ...conferences))
  const written: string[] = []
  server = (request) => {
    if (request.attrs.type === 'set') written.push(request.toString())
    return Promise.resolve(xml('iq', {}, request.attrs.type === 'get' ? storage : null))
  }
  await upsertBookmark(room, 'Дача', true)
  await removeBookmark('музыка-7@groups.kavinta.test')
  expect(written).toEqual([
    expect.stringMatching(/<publish .*<item id="дача@groups[^]*name="Дача" autojoin="true"/),
    expect.stringMatching(/<retract .*<item id="музыка-7@groups/),
  ])
})

test.each([
  ['as one, without its long list', true, ['pubsub']],
  ['apart, also in its list', false, ['pubsub', 'query']],
])('a new room is remembered on a server that keeps both forms %s', async (_, asOne, expected) => {
  const written: string[] = []
  server = (request) => {
    const [child] = request.getChildElements()
    if (request.attrs.type === 'set') written.push(child!.name)
    const entry = asOne && written.length > 0 && xml('conference', { jid: room })
    const storage = xml('storage', { xmlns: NS.BOOKMARKS }, entry)
    return Promise.resolve(xml('iq', {}, xml('query', { xmlns: NS.PRIVATE }, storage)))
  }
  await upsertBookmark(room, 'Дача', true)
  expect(written).toEqual(expected)
})

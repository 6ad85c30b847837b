import { expect, test, vi } from 'vitest'
import { readCatalogBlob } from '@/cabins/catalog/catalogCopies'
import { loadRoomCatalog } from '@/cabins/catalog/roomCatalog'
import { unsealRoomCatalog } from '@/cabins/catalog/sealedCatalog'
import { discoverMusicRooms, joinMusicRoomMuc, knownMusicRooms, roomInfo } from '@/cabins/rooms/cabinRooms'
import { createMusicRoom, destroyMusicRoom, lengthenHistory } from '@/cabins/rooms/createCabinRoom'
import { isUnfinishedRoom, watchForUnfinishedRooms } from '@/cabins/rooms/unfinishedRooms'
import { scanCabinBookmarks } from '@/cabins/service/bookmarkedCabins'
import { fetchCircleCabinAccess, fetchCircleCabins, fetchPrivateCabins } from '@/cabins/service/serviceCabins'
import { NS } from '@/core/namespaces'
import { messagesWith } from '@/core/session/storedMessages'
import { xml } from '@/xmpp/client/createXmppClient'
import { KEYS_ELSEWHERE, keysPlace } from '@/xmpp/client/keysElsewhere'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { mucRoomExists } from '@/xmpp/rooms/lastingRooms'
import { leaveMuc } from '@/xmpp/rooms/joinRoom'
import { mucServiceHost } from '@/xmpp/rooms/roomJid'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectPeer, control, makePeople } from '@/xmpp/testing/people'
import { eachOnNewDevice, signIn } from '@/cabins/testing/newDevice'

eachOnNewDevice()

const admin = (...items: Record<string, string>[]) =>
  xml('query', { xmlns: NS.MUC_ADMIN }, ...items.map((item) => xml('item', item)))

test('a new cabin is closed and nameless on the server, and listed for its members only', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  await signIn(anna!)
  const room = await createMusicRoom(' Соната ', '4729')
  expect(roomInfo(room)).toMatchObject({ name: 'Соната', joined: true })
  expect((await loadRoomCatalog()).rooms).toEqual([{ jid: room, name: 'Соната', members: [], pin: '4729' }])
  expect(await fetchPrivateCabins()).toEqual(new Set([room]))
  await vi.waitFor(async () =>
    expect(await scanCabinBookmarks()).toEqual({ rows: [{ jid: room, name: 'Каюта' }], incomplete: false }),
  )
  expect((await discoverMusicRooms()).map(({ jid }) => jid)).not.toContain(room)
  const info = await getXmpp()!.iqCaller.get(xml('query', { xmlns: NS.DISCO_INFO }), room)
  const features = info!.getChildren('feature').map(({ attrs }) => attrs.var)
  expect(features).toEqual(expect.arrayContaining(['muc_hidden', 'muc_membersonly', 'muc_unsecured', 'muc_persistent']))
  expect(info!.getChild('identity')!.attrs.name).toBe('Каюта')

  const boriss = await connectPeer(boris!)
  await getXmpp()!.iqCaller.set(admin({ jid: boris!.jid, affiliation: 'member' }), room)
  await boriss.receives((stanza) => Boolean(stanza.getChild('changed', 'urn:tremzor:group-cabins:1')))
  await disconnectXmpp()
  await signIn(boris!)
  expect(await fetchPrivateCabins()).toEqual(new Set([room]))
  await joinMusicRoomMuc(room)
  expect(roomInfo(room)).toMatchObject({ name: 'Каюта', joined: true })
})

test('a cabin repeats the evening, also one that an earlier version made', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  await signIn(anna!)
  const room = await createMusicRoom('Соната')
  const field = (name: string, value: string) => xml('field', { var: name }, xml('value', {}, value))
  const kind = field('FORM_TYPE', 'http://jabber.org/protocol/muc#roomconfig')
  const form = xml('x', { xmlns: NS.DATA_FORMS, type: 'submit' }, kind, field('muc#roomconfig_historylength', '20'))
  await getXmpp()!.iqCaller.set(xml('query', { xmlns: NS.MUC_OWNER }, form), room)
  await lengthenHistory(room)
  await getXmpp()!.iqCaller.set(admin({ jid: boris!.jid, affiliation: 'member' }), room)
  const texts = Array.from({ length: 60 }, (_, n) => `Шаг ${n}`)
  for (const text of texts)
    await getXmpp()!.send(xml('message', { type: 'groupchat', to: room, id: text }, xml('body', {}, text)))
  await vi.waitFor(() => expect(messagesWith(room)).toHaveLength(60))

  await signIn(boris!)
  await joinMusicRoomMuc(room)
  await vi.waitFor(() => expect(messagesWith(room).map(({ body }) => body)).toEqual(texts))
})

test('a cabin that refuses says why', async () => {
  const [anna, boris, vera] = await makePeople('anna', 'boris', 'vera')
  await signIn(anna!)
  const room = await createMusicRoom('Соната', '4729')
  await getXmpp()!.iqCaller.set(admin({ jid: boris!.jid, affiliation: 'member' }), room)
  const field = (name: string, value: string) => xml('field', { var: name }, xml('value', {}, value))
  const kind = field('FORM_TYPE', 'http://jabber.org/protocol/muc#roomconfig')
  const form = xml('x', { xmlns: NS.DATA_FORMS, type: 'submit' }, kind, field('muc#roomconfig_roomsecret', '1234'))
  await getXmpp()!.iqCaller.set(xml('query', { xmlns: NS.MUC_OWNER }, form), room)
  await disconnectXmpp()

  await signIn(boris!)
  await expect(joinMusicRoomMuc(room, '0000')).rejects.toMatchObject({ reason: 'pin' })
  await joinMusicRoomMuc(room, '1234')
  await disconnectXmpp()
  await signIn(vera!)
  await expect(joinMusicRoomMuc(room, '1234')).rejects.toThrow('В каюту «Каюта» вас не звали')
})

test('a room whose form fails does not stay, not even when the line is gone by then', async () => {
  const [anna] = await makePeople('anna', 'boris')
  watchForUnfinishedRooms()
  await signIn(anna!)
  const client = getXmpp()!
  const ask = client.iqCaller.request.bind(client.iqCaller)
  let room = ''
  vi.spyOn(client.iqCaller, 'request').mockImplementation(async (iq, ...rest) => {
    if (!iq.getChild('query', NS.MUC_OWNER)) return ask(iq, ...rest)
    room = iq.attrs.to!
    throw new Error('line broke')
  })
  await expect(createMusicRoom('Соната')).rejects.toThrow('Каюту не удалось закрыть. Попробуйте ещё раз.')
  expect(knownMusicRooms()).toEqual([])
  expect(isUnfinishedRoom(room)).toBe(true)
  expect(await mucRoomExists(room)).toBe(true)

  await signIn(anna!)
  await vi.waitFor(() => expect(isUnfinishedRoom(room)).toBe(false), 20_000)
  expect(await mucRoomExists(room)).toBe(false)
  expect(knownMusicRooms()).toEqual([])
  expect((await loadRoomCatalog()).rooms).toEqual([])
})

test('a tab without keys makes no cabin that nobody could enter there, and says why', async () => {
  const [anna] = await makePeople('anna', 'boris')
  await signIn(anna!)
  keysPlace().elsewhere = true
  await expect(createMusicRoom('Соната', '4729')).rejects.toThrow(KEYS_ELSEWHERE)
  expect((await loadRoomCatalog()).rooms).toEqual([])
})

test('without a line nothing is made, and nobody reads that it stayed open', async () => {
  const [anna] = await makePeople('anna', 'boris')
  await signIn(anna!)
  const client = getXmpp()!
  vi.spyOn(client, 'send').mockReturnValue(new Promise(() => {}))
  const refusal = expect(createMusicRoom('Соната')).rejects.toThrow('Каюта не создана: нет сети')
  await control('cut', anna!.jid)
  await refusal
  await disconnectXmpp()
  await expect(createMusicRoom('Соната')).rejects.toThrow('Каюта не создана: нет сети')
})

test('a cabin whose line breaks once it is closed keeps its name and PIN, and the other devices hear of it', async () => {
  const [anna] = await makePeople('anna', 'boris')
  await signIn(anna!)
  const client = getXmpp()!
  const { iqCaller } = client
  const ask = iqCaller.request.bind(iqCaller)
  let isClosed = false
  let kept = ''
  vi.spyOn(iqCaller, 'request').mockImplementation(async (iq, ...rest) => {
    if (isClosed) return new Promise(() => {})
    const answer = await ask(iq, ...rest)
    if (!iq.getChild('query', NS.MUC_OWNER)) return answer
    isClosed = true
    kept = readCatalogBlob(anna!.jid) // what a restart finds while nobody has noticed that the connection is dead
    void control('cut', anna!.jid)
    return answer
  })
  const room = await createMusicRoom('Соната', '4729')
  const { rooms } = await unsealRoomCatalog(kept, anna!.jid)
  expect(rooms).toEqual([{ jid: room, name: 'Соната', members: [], pin: '4729' }])
  await vi.waitFor(() => expect(getXmpp()).not.toBe(client), 10_000)
  await vi.waitFor(
    async () => expect((await scanCabinBookmarks()).rows).toEqual([{ jid: room, name: 'Каюта' }]),
    15_000,
  )
})

test('a circle has a cabin with its name, and only its people read who they are', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const name = `Экипаж-${anna!.name}`
  const room = await control('circle', `${name} ${anna!.name} ${boris!.name}`)
  await signIn(anna!)
  expect(await fetchCircleCabins()).toEqual(new Map([[room, name]]))
  expect(await fetchCircleCabinAccess(room)).toEqual(new Set([anna!.jid, boris!.jid]))
  expect(await fetchPrivateCabins()).toEqual(new Set())
  await joinMusicRoomMuc(room)
  await leaveMuc(room)

  await control('circle', `${name} ${boris!.name}`)
  expect(await fetchCircleCabins()).toEqual(new Map())
  await expect(fetchCircleCabinAccess(room)).rejects.toMatchObject({ condition: 'forbidden' })
  await control('circle', name)
  expect(await mucRoomExists(room)).toBe(false)
  await expect(fetchCircleCabinAccess(`music-1@${mucServiceHost()}`)).rejects.toThrow('Каюта не найдена')
  await expect(destroyMusicRoom(room)).rejects.toThrow()
})

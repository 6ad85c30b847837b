import fc from 'fast-check'
import { expect, test, vi } from 'vitest'
import { forgetRoom, loadRoomCatalog, roomPin } from '@/cabins/catalog/roomCatalog'
import { cabinInviteCandidates, inviteContactToCabin } from '@/cabins/invites/inviteContact'
import {
  authenticatedRoomInvite,
  parseRoomInviteEnvelope,
  ROOM_INVITE_PREFIX,
  type RoomInviteEnvelope,
} from '@/cabins/invites/inviteEnvelope'
import { handleEncryptedRoomInvite } from '@/cabins/invites/keepInvite'
import { grantRoomAccess, revokeRoomAccess } from '@/cabins/invites/roomAccess'
import { inviteToRoom } from '@/cabins/invites/sendInvite'
import { cabinName } from '@/cabins/list/knownCabins'
import { joinMusicRoomMuc, knownMusicRooms } from '@/cabins/rooms/cabinRooms'
import { createMusicRoom } from '@/cabins/rooms/createCabinRoom'
import { eachOnNewDevice, signIn } from '@/cabins/testing/newDevice'
import { toastRoot } from '@/core/notify/toast'
import { noteServerTime, readClocks } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import { untilSession } from '@/core/session/untilSession'
import { tries } from '@/core/testing/tries'
import { xml } from '@/xmpp/client/createXmppClient'
import { getXmpp, setXmpp } from '@/xmpp/client/sessionRuntime'
import { encryption } from '@/xmpp/ports'
import { fetchMucRoster } from '@/xmpp/rooms/roomMembers'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { control, makePeople, type Person } from '@/xmpp/testing/people'
import { plug } from '@/xmpp/testing/plug'
import { sealAnswer } from '@/xmpp/testing/sealAnswer'

eachOnNewDevice()

const minutes = 60_000
const contacts = () => useSession.getState().contacts

test('whoever is invited has the cabin with its name and PIN, until his access ends', async () => {
  const [anna, boris] = (await makePeople('anna', 'boris')) as [Person, Person]
  const texts: string[] = []
  plug(encryption.encryptMessage, async (_to, text) => {
    texts.push(text)
    return sealAnswer(xml('encrypted', { xmlns: 'test' }))
  })
  await signIn(anna)
  const room = await createMusicRoom('Соната', '4729')
  noteServerTime(Date.now() - 60 * minutes, readClocks()) // her clock is fast
  const candidates = () => cabinInviteCandidates(contacts(), anna.jid, room, 'owner')
  expect(candidates()).toMatchObject([{ jid: boris.jid, inRoom: false }])
  await inviteContactToCabin(room, 'Соната', boris.jid)
  expect(candidates()).toMatchObject([{ jid: boris.jid, inRoom: true }])
  await inviteContactToCabin(room, 'Соната', boris.jid)
  const [invitation, call] = texts as [string, string]
  expect(parseRoomInviteEnvelope(call)).toMatchObject({ call: true })
  for (const text of texts) expect(parseRoomInviteEnvelope(text)!.issuedAt).toBeLessThan(Date.now() - 50 * minutes)
  expect((await loadRoomCatalog()).rooms[0]!.members).toEqual([boris.jid])

  await signIn(anna)
  await forgetRoom(room) // as on another device of hers
  await vi.waitFor(() => expect(knownMusicRooms()).toEqual([{ jid: room, name: 'Каюта' }])) // her bookmark
  expect(await roomPin(room)).toBeUndefined()
  await handleEncryptedRoomInvite(invitation, anna.jid, boris.jid)
  expect(knownMusicRooms()).toEqual([{ jid: room, name: 'Соната' }])
  expect(await roomPin(room)).toBe('4729')
  expect(toastRoot().textContent).toBe('')

  await signIn(boris)
  await handleEncryptedRoomInvite(call, anna.jid, boris.jid)
  await Promise.all([1, 2].map(() => handleEncryptedRoomInvite(invitation, anna.jid, boris.jid)))
  expect(knownMusicRooms()).toEqual([{ jid: room, name: 'Соната' }])
  expect(await roomPin(room)).toBe('4729')
  expect(toastRoot().textContent!.match(/Приглашение в каюту «Соната»/g)).toHaveLength(1)
  await joinMusicRoomMuc(room, '4729')
  const { sender, recipient } = parseRoomInviteEnvelope(invitation)!
  const lookalike = { ...parseRoomInviteEnvelope(invitation)!, name: 'Другая', issuedAt: Date.now() + 1000 }
  useSession.getState().setMucMembers(room, [{ jid: sender, affiliation: 'member' }])
  await handleEncryptedRoomInvite(ROOM_INVITE_PREFIX + JSON.stringify(lookalike), sender, recipient)
  expect(knownMusicRooms()).toEqual([{ jid: room, name: 'Соната' }])

  await signIn(anna)
  // What came while she was away is read before she is in any room.
  const turned = { ...lookalike, sender: recipient, recipient: sender }
  await handleEncryptedRoomInvite(ROOM_INVITE_PREFIX + JSON.stringify(turned), recipient, sender)
  await joinMusicRoomMuc(room)
  await revokeRoomAccess(room, boris.jid)
  expect((await loadRoomCatalog()).rooms[0]).toMatchObject({ name: 'Соната', members: [] })
  await signIn(boris)
  await expect(joinMusicRoomMuc(room, '4729')).rejects.toThrow('вас не звали')
})

test.each(['at once', 'once the cabin shows'])('an invitation outlives a line that breaks %s', async (when) => {
  const [anna, boris] = (await makePeople('anna', 'boris')) as [Person, Person]
  let invitation = ''
  plug(encryption.encryptMessage, async (_to, text) => {
    invitation = text
    return sealAnswer(xml('encrypted', { xmlns: 'test' }))
  })
  await signIn(anna)
  const cabin = await createMusicRoom('Соната', '4729')
  await inviteContactToCabin(cabin, 'Соната', boris.jid)

  await signIn(boris)
  const taken = handleEncryptedRoomInvite(invitation, anna.jid, boris.jid).catch(() => {})
  if (when !== 'at once') await untilSession(() => knownMusicRooms().length > 0, 5000)
  const line = getXmpp()
  setXmpp(null)
  await taken
  setXmpp(line)
  expect(knownMusicRooms()).toEqual([{ jid: cabin, name: 'Соната' }])
  expect((await loadRoomCatalog()).rooms).toMatchObject([{ name: 'Соната', pin: '4729' }])
})

test('whoever calls somebody over a dead line learns it, and has no copy in the chat', async () => {
  const [anna, boris] = (await makePeople('anna', 'boris')) as [Person, Person]
  plug(encryption.encryptMessage, async () => sealAnswer(xml('encrypted', { xmlns: 'test' })))
  await signIn(anna)
  const cabin = await createMusicRoom('Соната', '4729')
  const client = getXmpp()!
  const send = client.send.bind(client)
  const lost = new Promise<void>((resolve) => {
    client.send = async (stanza) => {
      if (!stanza.is('message')) return send(stanza)
      client.send = () => Promise.resolve()
      resolve()
    }
  })
  const invitation = inviteContactToCabin(cabin, 'Соната', boris.jid)
  await lost
  await Promise.all([
    expect(invitation).rejects.toThrow('Приглашение не дошло до сервера. Попробуйте ещё раз.'),
    disconnectXmpp(),
  ])
  expect(Object.values(useSession.getState().messages).flat()).toEqual([])
})

test('whoever was let in, but not told, gets the PIN with the next try', async () => {
  const [anna, boris] = (await makePeople('anna', 'boris')) as [Person, Person]
  const pins: (string | undefined)[] = []
  plug(encryption.encryptMessage, async (_to, text) => {
    pins.push(parseRoomInviteEnvelope(text)!.pin)
    return sealAnswer(xml('encrypted', { xmlns: 'test' }))
  })
  await signIn(anna)
  const cabin = await createMusicRoom('Соната', '4729')
  const client = getXmpp()!
  const send = client.send.bind(client)
  const refuse = vi.spyOn(client, 'send').mockImplementation(async (stanza) => {
    if (stanza.is('message')) throw new Error('Not connected')
    await send(stanza)
  })
  await expect(inviteContactToCabin(cabin, 'Соната', boris.jid)).rejects.toThrow('Not connected')
  refuse.mockRestore()
  await fetchMucRoster(cabin)
  for (let i = 0; i < 2; i++) await inviteContactToCabin(cabin, 'Соната', boris.jid)
  expect(pins).toEqual(['4729', '4729', undefined])
})

test.each(['a call', 'an old invitation'])(
  '%s names a cabin that has no name here, for its members only',
  async (word) => {
    const [anna, boris] = (await makePeople('anna', 'boris')) as [Person, Person]
    await signIn(anna)
    const cabin = await createMusicRoom('Соната')
    const envelope = { v: 1, sender: anna.jid, recipient: boris.jid, room: cabin, name: 'Соната', nonce: sound.nonce }
    const issuedAt = Date.now() - (word === 'a call' ? 0 : 30 * 24 * 60 * minutes)
    const text =
      ROOM_INVITE_PREFIX + JSON.stringify({ ...envelope, issuedAt, ...(word === 'a call' && { call: true }) })
    await signIn(boris)
    await handleEncryptedRoomInvite(text, anna.jid, boris.jid)
    expect(knownMusicRooms()).toEqual([])
    await signIn(anna)
    await joinMusicRoomMuc(cabin)
    await grantRoomAccess(cabin, boris.jid)
    await signIn(boris)
    await handleEncryptedRoomInvite(text, anna.jid, boris.jid)
    expect([knownMusicRooms().map(({ jid }) => jid), cabinName(cabin)]).toEqual([[cabin], 'Соната'])
  },
)

test.each([
  ['access is taken away', revokeRoomAccess],
  ['the keys for an invitation are missing', (room: string, guest: string) => inviteToRoom(room, 'Соната', guest)],
])('a line that breaks while %s says so at once', async (_what, act) => {
  const [anna, boris] = (await makePeople('anna', 'boris')) as [Person, Person]
  await signIn(anna)
  const cabin = await createMusicRoom('Соната')
  vi.spyOn(getXmpp()!.iqCaller, 'request').mockReturnValue(new Promise(() => {}))
  const change = act(cabin, boris.jid)
  await Promise.all([expect(change).rejects.toThrow('Связь прервалась. Попробуйте ещё раз.'), control('cut', anna.jid)])
})

const room = 'music-1@groups.kavinta.test'
const sound: RoomInviteEnvelope = {
  v: 1,
  sender: 'anna@kavinta.test',
  recipient: 'boris@kavinta.test',
  room,
  name: ' Соната ',
  issuedAt: 0,
  nonce: crypto.randomUUID(),
}
const read = (change: object, age = 0) => {
  const text = ROOM_INVITE_PREFIX + JSON.stringify({ ...sound, issuedAt: Date.now() - age, ...change })
  return authenticatedRoomInvite(text, 'Anna@kavinta.test/phone', 'boris@kavinta.test')
}
const circle = room.replace('music-', 'music-circle-')

test.each<[string, object, number, boolean]>([
  ['sound', { pin: '4729' }, 0, true],
  ['a call into a circle', { room: circle, call: true }, 0, true],
  ['an invitation into a circle', { room: circle }, 0, false],
  ['from tomorrow', {}, -6 * minutes, false],
  ['from a clock that is ahead', {}, -4 * minutes, true],
  ['of last week, which still tells the name', {}, 8 * 24 * 60 * minutes, true],
  ['from somebody else', { sender: 'vera@kavinta.test' }, 0, false],
  ['of another space', { room: 'music-1@groups.elsewhere.test' }, 0, false],
  ['no cabin', { room: 'club@groups.kavinta.test' }, 0, false],
  ['more than it should hold', { extra: 1 }, 0, false],
  ['a call with a PIN', { call: true, pin: '4729' }, 0, false],
  ['no call', { call: false }, 0, false],
  ['a short PIN', { pin: '472' }, 0, false],
  ['a long name', { name: 'я'.repeat(181) }, 0, false],
])('hostile invitations are not taken: %s', (_what, change, age, isTaken) => {
  expect(read(change, age)?.name).toBe(isTaken ? 'Соната' : undefined)
})

test("an invitation is new by the server's clock, whatever the own one says", () => {
  noteServerTime(Date.now() + 60 * minutes, readClocks())
  expect(read({}, -60 * minutes)?.name).toBe('Соната')
  noteServerTime(Date.now() - 60 * minutes, readClocks())
  expect(read({})).toBeNull()
})

test('hostile envelopes never throw', () => {
  fc.assert(
    fc.property(fc.constantFrom(...Object.keys(sound)), fc.jsonValue(), (field, value) => {
      expect(() => read({ [field]: value })).not.toThrow()
      expect(() => parseRoomInviteEnvelope(ROOM_INVITE_PREFIX + JSON.stringify(value))).not.toThrow()
    }),
    tries(200),
  )
})

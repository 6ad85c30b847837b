import { afterEach, expect, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { CONTROL_NS, type ControlKind } from '@/core/protocol/controlPayload'
import { openTestDevice, prepareTestDevices, twoTestDevices } from '@/crypto/testing/device'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { makePeople } from '@/xmpp/testing/people'

prepareTestDevices()
afterEach(() => void vi.useRealTimers())

const CABIN_MOD = 'urn:tremzor:cabin-mod:0'
const reactions = () => xml('reactions', { xmlns: NS.REACTIONS, id: 'm1' }, xml('reaction', {}, '👍'))

/** Two people, and what Boris gets when Anna sends him these elements. */
async function twoPeople() {
  const devices = await twoTestDevices()
  const addresses = { type: 'chat', from: devices.here.jid, to: devices.there.jid }
  const arriving = (elements: Element[], more: Record<string, string> = {}) =>
    xml('message', { ...addresses, ...more }, ...elements)
  return { ...devices, arriving }
}
type Arriving = Awaited<ReturnType<typeof twoPeople>>['arriving']

test('a reaction travels unreadable and arrives as if sent in the clear, once', async () => {
  const { here, there, boris, arriving } = await twoPeople()
  const sealed = await here.sealControl('reactions', boris, 'chat', reactions())
  const message = arriving(sealed)
  expect(message.toString()).not.toContain('👍')
  const opened = (await there.openControl(message))!
  expect(opened.getChild('reactions', NS.REACTIONS)!.getChildText('reaction')).toBe('👍')
  expect(opened.attrs.from).toBe(here.jid)
  expect(there.isAuthenticatedControl(opened)).toBe(true)
  expect(there.isAuthenticatedControl(message)).toBe(false)
  await expect(there.openControl(message)).rejects.toThrow('Control authentication failed')

  there.setLocalJid(`${boris}/next`)
  expect(there.isAuthenticatedControl(opened)).toBe(false)
  there.setLocalJid(there.jid)
})

test('of what features send to one person, the user’s own devices get keys for reactions alone', async () => {
  const { here, there, boris } = await twoPeople()
  const readers = async (kind: ControlKind, child: Element) => {
    const [encrypted] = await here.sealControl(kind, boris, 'chat', child)
    return encrypted!
      .getChild('header')!
      .getChildren('key')
      .map(({ attrs }) => Number(attrs.rid))
  }
  expect(await readers('music', music())).toEqual([there.omemo.deviceId])
  expect(await readers('reactions', reactions())).toEqual([there.omemo.deviceId, here.omemo.deviceId])
})

test('signals without an answer soon go in a session of their own, and leave that of the texts alone', async () => {
  const { anna, boris, here, there, arriving } = await twoPeople()
  await there.reads(await there.receives(await here.sends(boris, 'Привет')))
  await here.reads(await here.receives(await there.sends(anna, 'Привет')))
  const signal = () => here.sealControl('music', boris, 'chat', music())
  const beginsSession = ([encrypted]: Element[]) =>
    encrypted!.getChild('header')!.getChild('key')!.attrs.prekey === 'true'
  let first = await signal()
  for (let n = 0; n < 100 && !beginsSession(first); n++) first = await signal()
  const text = await here.seals(boris, 'Текст')
  expect([beginsSession(first), beginsSession(text)]).toEqual([true, false])
  expect(await there.openControl(arriving(first))).not.toBeNull()
  expect(await there.reads(arriving(text))).toBe('Текст')
})

test('a device that was refused changes nothing any more', async () => {
  const { anna, here, there, boris, arriving } = await twoPeople()
  const [device] = await there.listContactDevices(anna)
  there.setContactDeviceTrust(anna, device!.deviceId, 'untrusted')
  const message = arriving(await here.sealControl('reactions', boris, 'chat', reactions()))
  await expect(there.openControl(message)).rejects.toThrow('Control of a refused device')
})

test('leaves no keys behind', async () => {
  const { here, there, boris, arriving } = await twoPeople()
  const { workerRequest } = await import('@/crypto/keys/workerClient') // Boris's, who came last
  expect(await there.openControl(arriving(await here.sealControl('music', boris, 'chat', music())))).not.toBeNull()
  await there.sealControl('music', here.jid, 'chat', music())
  expect((await workerRequest({ op: 'dumpSnapshot' })).keycache).toBeUndefined()
})

test('an old one stays closed after a new start, although the server tells its hour', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const [here, before] = [await openTestDevice(anna!), await openTestDevice(boris!)]
  await Promise.all([here.start(), before.start()])
  const sealed = await here.sealControl('reactions', boris!.jid, 'chat', reactions())
  const message = xml('message', { type: 'chat', from: here.jid, to: before.jid }, ...sealed)
  expect(await before.openControl(message)).not.toBeNull()
  before.pauseAutomaticRepair({ forget: true })

  const after = await openTestDevice(boris!)
  await after.init(boris!.jid)
  const hour = Date.now()
  vi.useFakeTimers({ toFake: ['Date'], now: hour + 3_600_000 })
  const { isAboutNow, noteServerTime, readClocks } = await import('@/core/serverTime')
  noteServerTime(hour, readClocks())
  expect(isAboutNow(hour, 1000)).toBe(true)
  await expect(after.openControl(message)).rejects.toThrow('Control authentication failed')
})

test('a call names the device that it comes from', async () => {
  const { here, there, boris, arriving } = await twoPeople()
  const propose = xml('propose', { xmlns: NS.JINGLE_MESSAGE, id: 'c1' })
  const opened = await there.openControl(arriving(await here.sealControl('call', there.jid, 'chat', propose)))
  expect(opened!.attrs.from).toBe(here.jid)
  await expect(here.sealControl('call', boris, 'chat', xml('propose', { xmlns: NS.JINGLE_MESSAGE }))).rejects.toThrow(
    'Не удалось защитить действие',
  )
})

test('a call from a device that wasn’t confirmed can be answered, but only confirmed ones ring', async () => {
  const { anna, here, there } = await twoPeople()
  const { useSettings } = await import('@/core/settings/settingsStore') // Boris's, who came last
  await there.listContactDevices(anna)
  const { omemoDeviceTrust, patch } = useSettings.getState()
  patch({ omemoDeviceTrust: { ...omemoDeviceTrust, [`${anna}:4242:fp:${'ab'.repeat(32)}`]: 'verified' } })
  const step = (name: string) => xml(name, { xmlns: NS.JINGLE_MESSAGE, id: 'c1' })
  const answer = await there.sealControl('call', here.jid, 'chat', step('proceed'))
  const message = xml('message', { type: 'chat', from: there.jid, to: here.jid }, ...answer)
  expect(await here.openControl(message)).not.toBeNull()
  // Repeated for a device that came online, the call goes to its full address.
  for (const to of [anna, here.jid])
    await expect(there.sealControl('call', to, 'chat', step('propose'))).rejects.toThrow('Не удалось защитить действие')
})

const music = () => xml('music', { xmlns: NS.MUSIC })
test.each<[string, ControlKind, (sealed: Element[], arriving: Arriving) => Element, string]>([
  [
    'another kind outside',
    'music',
    ([encrypted], arriving) => arriving([encrypted!, xml('control', { xmlns: CONTROL_NS, kind: 'reactions' })]),
    'Control context does not match',
  ],
  [
    'another type of message',
    'music',
    (sealed, arriving) => arriving(sealed, { type: 'groupchat' }),
    'Unknown control room',
  ],
  [
    'a plain element beside it',
    'music',
    (sealed, arriving) => arriving([...sealed, music()]),
    'Control kind does not match',
  ],
  ['no marker', 'music', ([encrypted], arriving) => arriving([encrypted!]), 'Invalid encrypted control'],
])('is refused with %s', async (_case, kind, change, refusal) => {
  const { here, there, boris, arriving } = await twoPeople()
  const sealed = await here.sealControl(kind, boris, 'chat', music())
  await expect(there.openControl(change(sealed, arriving))).rejects.toThrow(refusal)
})

test('is refused from another clock', async () => {
  const { here, there, boris, arriving } = await twoPeople()
  const sealed = await here.sealControl('music', boris, 'chat', music())
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 301_000 })
  await expect(there.openControl(arriving(sealed))).rejects.toThrow('Control context does not match')
})

test('in a room needs everybody known and confirmed; its echo is nothing new', async () => {
  const { here, there, anna, boris, arriving } = await twoPeople()
  const room = 'club@groups.kavinta.test'
  for (const { useSession, jid } of [here, there]) {
    const session = useSession.getState()
    session.setOnline(jid)
    session.setContacts([
      { jid: room, name: 'Клуб', kind: 'group', mucJoined: true, mucNick: jid === here.jid ? 'Аня 2' : 'Боря' },
    ])
    session.setMucOccupant(room, 'Аня 2', true, here.jid)
    session.setMucOccupant(room, 'Боря', true)
  }
  const inRoom = (sealed: Element[]) => arriving(sealed, { type: 'groupchat', from: `${room}/Аня 2` })
  const seal = () => here.sealControl('moderation', room, 'groupchat', xml('mute-request', { xmlns: CABIN_MOD }))
  await expect(seal()).rejects.toThrow('Проверяем участников каюты – повторите')
  here.useSession.getState().setMucOccupant(room, 'Боря', true, there.jid)
  await expect(seal()).rejects.toThrow('Не удалось защитить действие – открытые данные не отправлены')
  here.saveRoomRecipients(anna, room, [boris])
  const message = inRoom(await seal())
  expect(await here.openControl(message)).toBeNull()
  await expect(there.openControl(message)).rejects.toThrow('Unknown control identity')
  there.saveRoomRecipients(boris, room, [anna])
  expect((await there.openControl(message))!.getChild('mute-request')).toBeDefined()

  there.saveRoomRecipients(boris, room, []) // whoever writes there may react, as on a phone that is new
  const reaction = inRoom(await here.sealControl('reactions', room, 'groupchat', reactions()))
  expect((await there.openControl(reaction))!.getChild('reactions', NS.REACTIONS)).toBeDefined()

  const { noteArchivedAuthor } = await import('@/xmpp/rooms/groupAuthor') // Boris's, who came last
  const archived = inRoom(await here.sealControl('reactions', room, 'groupchat', reactions()))
  archived.append(xml('x', { xmlns: NS.MUC_USER }, xml('item', { jid: here.jid })))
  there.useSession.setState({ contacts: [] }) // after a start the list of groups comes later
  noteArchivedAuthor(archived, room)
  expect((await there.openControl(archived, Date.now()))!.getChild('reactions', NS.REACTIONS)).toBeDefined()
})

test('a reaction is read from the archive as often as that is, on the device that sent it too', async () => {
  const { here, there, boris, arriving } = await twoPeople()
  const sealed = await here.sealControl('reactions', boris, 'chat', reactions())
  const message = arriving([...sealed, xml('store', { xmlns: NS.HINTS })])
  expect(await there.openControl(message)).not.toBeNull()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 30 * 86_400_000 })
  const storedAt = Date.now() - 30 * 86_400_000
  for (const device of [there, there, here]) {
    const opened = (await device.openControl(message, storedAt))!
    expect(opened.getChild('reactions', NS.REACTIONS)!.getChildText('reaction')).toBe('👍')
  }
})

test('music in a room goes to whoever is there and confirmed, and needs nobody', async () => {
  const { here, there, anna, boris, arriving } = await twoPeople()
  const [stranger] = await makePeople('vera')
  const cabin = 'music-2@groups.kavinta.test'
  for (const { useSession, jid } of [here, there]) {
    useSession.getState().setOnline(jid)
    const mucNick = jid === here.jid ? 'Аня' : 'Боря'
    useSession.getState().setContacts([{ jid: cabin, name: 'Каюта', kind: 'group', mucJoined: true, mucNick }])
    useSession.getState().setMucOccupant(cabin, 'Аня', true, here.jid)
  }
  const session = here.useSession.getState()
  const seal = () => here.sealControl('music', cabin, 'groupchat', music())
  session.setMucMembers(cabin, [{ jid: stranger!.jid, affiliation: 'member' }])
  expect(await seal()).toEqual([])
  session.setMucOccupant(cabin, 'Вера', true, `${stranger!.jid}/phone`)
  here.saveRoomRecipients(anna, cabin, [stranger!.jid, boris])
  expect(await seal()).toEqual([]) // she has no keys

  session.setMucOccupant(cabin, 'Боря', true, there.jid)
  there.saveRoomRecipients(boris, cabin, [anna])
  const message = arriving(await seal(), { type: 'groupchat', from: `${cabin}/Аня` })
  expect((await there.openControl(message))!.getChild('music', NS.MUSIC)).toBeDefined()
  here.saveRoomRecipients(anna, cabin, [stranger!.jid])
  expect(await seal()).toEqual([])

  session.setMucOccupant(cabin, 'Аня', false)
  await expect(seal()).rejects.toThrow('Проверяем участников каюты – повторите')
})

test('music can be handed over directly to the device of somebody in the same cabin', async () => {
  const { here, there, anna, boris, arriving } = await twoPeople()
  const cabin = 'music-1@groups.kavinta.test'
  for (const { useSession, jid } of [here, there]) {
    const session = useSession.getState()
    const mucNick = jid === here.jid ? 'Аня' : 'Боря'
    session.setOnline(jid)
    session.setContacts([{ jid: cabin, name: 'Каюта', kind: 'group', mucJoined: true, mucNick }])
    session.setMucOccupant(cabin, 'Аня', true, here.jid)
    session.setMucOccupant(cabin, 'Боря', true, there.jid)
  }
  here.saveRoomRecipients(anna, cabin, [boris])
  there.saveRoomRecipients(boris, cabin, [anna])
  const request = xml('music', { xmlns: NS.MUSIC }, xml('handover-request'))
  const seal = (to: string) => here.sealControl('music', to, 'chat', request, `${cabin}/Боря`)
  await expect(seal(`${boris}/other`)).rejects.toThrow('Не удалось проверить получателя')
  const opened = (await there.openControl(arriving(await seal(there.jid))))!
  expect(opened.attrs.from).toBe(`${cabin}/Аня`)
  expect(there.isDirectHandoverControl(opened)).toBe(true)
  expect(there.authenticatedHandoverRequester(opened)).toBe(anna)
})

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { NS } from '@/core/namespaces'
import { toastRoot } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { noteWritten } from '@/core/session/noteWritten'
import { acceptGeoAsk, closeGeoMap, openGeoMap, resetGeoSession, startGeoSession } from '@/media/location/geoLink'
import { changeGeoSession, MY_PIN, putGeoPin, useGeoSession } from '@/media/location/geoSession'
import { continueTrack } from '@/media/location/geoTrail'
import { handleGeoMessage } from '@/media/location/handleGeoMessage'
import { useDomvaraPositions } from '@/media/location/peoplePositions'
import { showPlace, usePlaceChoice } from '@/media/location/placeChoice'
import { xml } from '@/xmpp/client/createXmppClient'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'
import { control } from '@/xmpp/ports'
import { noteRosterLoaded } from '@/xmpp/roster/knownPeople'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const room = 'club@groups.kavinta.test'
const cabin = 'music-1@groups.kavinta.test'

let authentic: boolean
let unplug: () => void
beforeEach(() => {
  authentic = true
  unplug = control.isAuthenticated.connect(() => authentic)
  useSession.getState().setOnline(`${anna}/here`)
  useSession.getState().setContacts([
    { jid: boris, name: 'Боря', subscription: 'both' },
    { jid: 'stranger@kavinta.test', name: 'Чужой' },
    { jid: room, name: 'Клуб', kind: 'group', mucNick: 'Аня' },
    { jid: cabin, name: 'Каюта', kind: 'group', mucNick: 'Аня' },
  ])
})
afterEach(() => {
  unplug()
  resetGeoSession()
  forgetAccountValues()
  useSession.getState().reset()
})

const arrives = (from: string, name: string, attributes: Record<string, string> = {}) =>
  handleGeoMessage(
    xml(
      'message',
      { from, type: from.startsWith('music-') || from.startsWith('club') ? 'groupchat' : 'chat' },
      xml(name, { xmlns: NS.GEO, ...attributes }),
    ),
  )
const position = (lat: string | number, lon: string | number, more = {}) => ({
  session: 'g1',
  lat: String(lat),
  lon: String(lon),
  ...more,
})
const link = () => useGeoSession.getState()
const seen = () => useDomvaraPositions.getState().map(({ key, sharing }) => `${key} ${sharing}`)

test('takes only what is its own, and uses only what arrived sealed from somebody else', () => {
  expect(handleGeoMessage(xml('message', { from: boris }, xml('body', {}, 'geo-pos')))).toBe(false)
  authentic = false
  expect(arrives(boris, 'geo-pos', position(1, 2))).toBe(true)
  authentic = true
  expect(arrives(`${anna}/there`, 'geo-ask', { session: 'g1' })).toBe(true)
  expect(arrives(`${room}/аня`, 'geo-pos', position(1, 2))).toBe(true)
  expect(link()).toBeNull()
  expect(seen()).toEqual([])
})

test('an ask waits for an answer; a position shows the person', () => {
  arrives(boris, 'geo-ask', { session: 'g1' })
  expect(link()).toMatchObject({ peer: boris, session: 'g1', open: false })
  expect(link()!.pendingAsk).toEqual({ chat: boris, from: boris, session: 'g1', name: 'Боря' })

  const nick = 'Борис Борисович Долгоруков-Крымский'
  arrives(boris, 'geo-pos', position(55.7, 37.6, { icon: 'nope', nick, spd: '', acc: '12', st: 'here' }))
  expect(link()!.pins).toMatchObject([
    { key: boris, name: 'Боря', nick: nick.slice(0, 24), icon: 'poop', accuracy: 12, status: 'here', sharing: true },
  ])
  expect(link()!.pins[0]!.speed).toBeUndefined()
  expect(seen()).toEqual([`${boris} true`])

  arrives(boris, 'geo-status', { session: 'g1', kind: 'off' })
  expect(link()!.pins[0]!.status).toBe('')
  arrives(boris, 'geo-off', { session: 'g1' })
  expect(link()!.pins[0]!.sharing).toBe(false)
  expect(seen()).toEqual([`${boris} false`])
})

test.each([
  ['Infinity', '1'],
  ['1', '1e300'],
  ['91', '1'],
  ['1', '-181'],
  ['', '1'],
])('no place at %s, %s', (lat, lon) => {
  arrives(boris, 'geo-meet', position(1, 2))
  arrives(boris, 'geo-meet', position(lat, lon))
  arrives(boris, 'geo-pos', position(lat, lon))
  arrives(boris, 'geo-pos', position(lat, lon, { session: 'domvara' }))
  expect(link()).toMatchObject({ meet: { lat: 1, lon: 2 }, pins: [] })
  expect(seen()).toEqual([])
  arrives(boris, 'geo-meet', { session: 'g1', off: '1' })
  expect(link()!.meet).toBeNull()
})

test('positions without a link count from contacts and cabins', () => {
  for (const from of [boris, 'stranger@kavinta.test', 'nobody@kavinta.test', `${room}/Боря`, `${cabin}/Боря`])
    arrives(from, 'geo-pos', position(1, 2, { session: 'domvara' }))
  expect(link()).toBeNull()
  expect(seen()).toEqual([`${boris} true`, `${cabin}/Боря true`])
  arrives(`${cabin}/Боря`, 'geo-off', { session: 'domvara' })
  expect(seen()).toEqual([`${boris} true`, `${cabin}/Боря false`])
})

test('an answer leads to the map that asked, on no other device', () => {
  arrives(boris, 'geo-ok', { session: 'g1' })
  expect(link()).toMatchObject({ peer: boris, open: false })
  arrives(boris, 'geo-ask', { session: 'g1' })
  arrives(boris, 'geo-ok', { session: 'g1' })
  expect(link()!.open).toBe(false)
  startGeoSession(boris, { session: 'g2', open: true })
  closeGeoMap()
  arrives(boris, 'geo-ok', { session: 'g2' })
  expect(link()).toMatchObject({ session: 'g2', open: false, unanswered: false }) // he writes to somebody by now
  toastRoot().querySelector('button')!.click()
  expect(link()!.open).toBe(true)
})

test.each([{ open: true }, { mySharing: true }, { pendingAsk: { chat: boris, from: boris, session: 'g1', name: '' } }])(
  'a link with $0 stays, whatever comes from another chat; only a yes leads there',
  (use) => {
    startGeoSession(boris, { session: 'g1', open: false })
    changeGeoSession(use)
    const before = link()
    for (const name of ['geo-ok', 'geo-meet', 'geo-pos', 'geo-off']) arrives(`${room}/Вера`, name, position(1, 2))
    expect(link()).toBe(before)
    arrives(`${room}/Вера`, 'geo-ask', { session: 'g2' })
    expect(link()).toMatchObject({ peer: boris, session: 'g1', pendingAsk: { chat: room, name: 'Вера' } })
    acceptGeoAsk()
    expect(link()).toMatchObject({ peer: room, session: 'g2', open: true, mySharing: false, pendingAsk: null })
  },
)

test('strangers change nothing; a friend counts once the contacts are there', async () => {
  const friend = 'vera@kavinta.test'
  for (const from of ['eve@elsewhere.test', friend])
    for (const name of ['geo-ask', 'geo-pos']) arrives(from, name, position(1, 2))
  expect(link()).toBeNull()
  useSession.getState().setContacts([{ jid: friend, name: 'Вера', subscription: 'both' }])
  noteRosterLoaded()
  await vi.waitFor(() => expect(link()).toMatchObject({ peer: friend, pendingAsk: { name: 'Вера' } }))
  expect(seen()).toEqual([`${friend} true`])
})

test('among one’s people is nobody from a link that the user neither opened nor accepted', () => {
  arrives(`${room}/Вера`, 'geo-pos', position(1, 2))
  expect([link()!.peer, seen()]).toEqual([room, []])
  openGeoMap(room)
  arrives(`${room}/Вера`, 'geo-pos', position(1, 2))
  expect(seen()).toEqual([`${room}/Вера true`])
})

test('somebody who is no contact stands there under his address, whatever he calls himself', () => {
  const galja = 'galja@far-away.kavinta.test'
  noteWritten(galja, true)
  openGeoMap(galja)
  arrives(galja, 'geo-pos', position(1, 2, { nick: 'Мама' }))
  expect([...link()!.pins, ...useDomvaraPositions.getState()].map(({ nick }) => nick)).toEqual([galja, galja])
})

test("somebody called 'me' in a group doesn't take the user's own place", () => {
  startGeoSession(room, { session: 'g1', open: true })
  const mine = continueTrack(undefined, { lat: 1, lon: 2 }, {})
  putGeoPin({ ...MY_PIN, ...mine, name: 'anna', nick: 'anna', icon: 'poop', status: '', sharing: true })
  arrives(`${room}/me`, 'geo-pos', position(50, 60))
  expect(link()!.pins.map(({ mine, lat }) => [mine, lat])).toEqual([
    [true, 1],
    [false, 50],
  ])
})

test('only another own device hides the user here', () => {
  const share = () => usePlaceChoice.getState().geoShare
  const hide = (from: string) => arrives(from, 'geo-off', { session: 'domvara', at: String(Date.now() + 1000) })
  showPlace()
  setLocalJid(`${anna}/here`)
  hide(boris)
  hide(`${anna}/here`)
  expect(share()).toBe(true)
  hide(`${anna}/there`)
  expect(share()).toBe(false)
  setLocalJid(null)
})

test('a question that another own device answered waits here no longer, also where that one isn’t trusted', () => {
  arrives(boris, 'geo-ask', { session: 'g1' })
  authentic = false
  arrives(boris, 'geo-ok', { session: 'g1' })
  arrives(`${anna}/phone`, 'geo-ok', { session: 'g0' })
  expect(link()?.pendingAsk).toMatchObject({ chat: boris })
  arrives(`${anna}/phone`, 'geo-ok', { session: 'g1' })
  expect(link()?.pendingAsk).toBeNull()
})

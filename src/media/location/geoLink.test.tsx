import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { findGeoElement } from '@/media/location/geoElements'
import {
  acceptGeoAsk,
  endGeoLinkWith,
  openGeoMap,
  resetGeoSession,
  setGeoMeetPoint,
  setMyGeoIcon,
  setMyGeoNick,
  setMyGeoStatus,
} from '@/media/location/geoLink'
import { changeGeoSession, findGeoPin, MY_PIN, useGeoSession } from '@/media/location/geoSession'
import { setMyGeoSharing } from '@/media/location/linkGps'
import { testGps } from '@/media/testing/gps'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import { control } from '@/xmpp/ports'

const anna = 'anna@kavinta.test/here'
const boris = 'boris@kavinta.test'

let sent: Element[]
let hear: (stanza: Element) => void
let sealing: Promise<void>
let gps: ReturnType<typeof testGps>
let unplug: () => void
beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
  sent = []
  sealing = Promise.resolve()
  gps = testGps()
  unplug = control.seal.connect((_kind, _to, _type, child) => sealing.then(() => [child]))
  const client = {
    send: (stanza: Element) => Promise.resolve(void sent.push(stanza)),
    on: (_event: string, listener: typeof hear) => void (hear = listener),
    removeListener: () => void (hear = () => {}),
  }
  setXmpp(client as unknown as XmppClient)
  setLocalJid(anna)
  useSession.getState().setOnline(anna)
})
afterEach(() => {
  resetGeoSession()
  unplug()
  setXmpp(null)
  setLocalJid(null)
  useSession.getState().reset()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

const link = () => useGeoSession.getState()!
const later = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
/** What went out since the last look. */
const told = () => sent.splice(0).map((stanza) => findGeoElement(stanza)!)
const names = () => told().map(({ name }) => name)

test('asks once, answers under the id of the ask, and lets the server keep nothing', async () => {
  openGeoMap('Boris@kavinta.test')
  changeGeoSession({ open: false })
  openGeoMap(boris)
  await later()
  expect(link()).toMatchObject({ peer: boris, open: true, myIcon: 'poop' })
  expect(sent).toHaveLength(1)
  expect(sent[0]!.attrs).toEqual({ to: boris, type: 'chat', id: `geo-ask-${link().session}` })
  expect(sent[0]!.getChild('no-store', 'urn:xmpp:hints')).toBeDefined()
  expect(told()[0]!.attrs.session).toBe(link().session)

  changeGeoSession({ pendingAsk: { chat: boris, from: boris, session: 'g-theirs', name: 'Боря' } })
  acceptGeoAsk()
  await later()
  expect(sent.map(({ attrs }) => attrs.to)).toEqual(['anna@kavinta.test', boris]) // on his other devices it needn't wait
  for (const { name, attrs } of told()) expect([name, attrs.session]).toEqual(['geo-ok', 'g-theirs'])
})

test('a question that did not go out is put again with the next opening', async () => {
  sealing = Promise.reject(new Error('Нет ключей'))
  openGeoMap(boris)
  await later()
  expect(document.body.textContent).toContain('Предложение связи GPS не отправлено. Нет ключей')
  sealing = Promise.resolve()
  openGeoMap(boris)
  openGeoMap(boris)
  await later(10_000)
  expect(names()).toEqual(['geo-ask'])
})

test('a friend who has just confirmed this device is asked again, and nobody who only comes online or has answered', async () => {
  const greet = (to: string) => hear(xml('presence', { from: `${boris}/desk`, to }))
  openGeoMap(boris)
  await later()
  told()
  greet('anna@kavinta.test')
  await later()
  expect(names()).toEqual([])
  greet(anna)
  await later()
  expect(names()).toEqual(['geo-ask'])
  changeGeoSession({ unanswered: false })
  greet(anna)
  await later()
  expect(names()).toEqual([])
})

test('whoever looks at the map of a group asks there once, whoever comes and goes', async () => {
  const group = 'family@groups.kavinta.test'
  openGeoMap(group)
  await later()
  expect(names()).toEqual(['geo-ask'])
  hear(xml('presence', { from: `${group}/boris`, to: anna }))
  await later()
  expect(names()).toEqual([])
})

test('my position goes out at once, then every six seconds, until I turn it off', async () => {
  openGeoMap(boris)
  await setMyGeoSharing(true)
  const [, first] = told()
  expect(first!.attrs).toMatchObject({
    session: link().session,
    lat: '55.75',
    lon: '37.62',
    icon: 'poop',
    nick: 'anna',
    spd: '',
    acc: '12',
    bat: '',
    mx: '',
  })
  gps.moveTo({ latitude: 55.7601, longitude: 37.62, speed: 12.5 })
  expect(sent).toEqual([])
  await later(6000)
  expect(told()[0]!.attrs).toMatchObject({ lat: '55.7601', spd: '12.5', mx: '12.5' })

  setMyGeoIcon('cat')
  setMyGeoNick('Анна Аркадьевна Каренина-Вронская')
  setMyGeoStatus('wait')
  setGeoMeetPoint({ lat: 1, lon: 2 })
  await later()
  expect(findGeoPin(MY_PIN)).toMatchObject({ icon: 'cat', nick: 'Анна Аркадьевна Каренина', status: 'wait' })
  expect(names()).toEqual(['geo-pos', 'geo-pos', 'geo-status', 'geo-meet'])

  await setMyGeoSharing(false)
  expect(names()).toEqual(['geo-off'])
  expect(findGeoPin(MY_PIN)!.sharing).toBe(false)
  expect(gps.watchers.size).toBe(0)
  await later(60_000)
  expect(names()).toEqual([])
})

test('a map with somebody else ends the GPS and says so, and a position that is being sealed stays here', async () => {
  openGeoMap(boris)
  await setMyGeoSharing(true)
  told()
  let sealed = () => {}
  sealing = new Promise((resolve) => (sealed = resolve))
  await later(6000)
  openGeoMap('clara@kavinta.test')
  expect(document.body.textContent).toContain('В чате «boris» ваше место больше не видно.')
  sealed()
  await later(60_000)
  expect(told().map(({ name, parent }) => [name, parent!.attrs.to])).toEqual([
    ['geo-off', boris],
    ['geo-ask', 'clara@kavinta.test'],
  ])
  expect(link().mySharing).toBe(false)
  expect(gps.watchers.size).toBe(0)
})

test('whoever deletes a chat is no longer seen there', async () => {
  openGeoMap(boris)
  await setMyGeoSharing(true)
  told()
  await endGeoLinkWith('clara@kavinta.test')
  expect(link().mySharing).toBe(true)
  await endGeoLinkWith(boris)
  expect(names()).toEqual(['geo-off'])
  expect(useGeoSession.getState()).toBeNull()
  expect(gps.watchers.size).toBe(0)
})

test('tells why the GPS stays off', async () => {
  openGeoMap(boris)
  gps.refusal = 1
  await expect(setMyGeoSharing(true)).rejects.toThrow('Нет разрешения на GPS')
  gps.refusal = 0
  const started = setMyGeoSharing(true)
  openGeoMap('clara@kavinta.test')
  await expect(started).rejects.toThrow('Аккаунт или карта сменились – GPS не включён')
  vi.stubGlobal('navigator', {})
  await expect(setMyGeoSharing(true)).rejects.toThrow('Нет GPS в этом устройстве')
  expect(link().mySharing).toBe(false)
})

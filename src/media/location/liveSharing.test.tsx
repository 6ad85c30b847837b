import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { signOutSteps } from '@/core/account/accountReset'
import { forgetAccountValues } from '@/core/account/perAccount'
import { NS } from '@/core/namespaces'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { useSession } from '@/core/session/sessionStore'
import { formerContactHearers } from '@/core/ports'
import { findGeoElement } from '@/media/location/geoElements'
import { remindOwnDevices, startLiveGeoSharing, takeHiding, useGeoShareStatus } from '@/media/location/liveSharing'
import { isSilentElsewhere, noteOwnPositions, ownSharers, useOwnSharers } from '@/media/location/ownDevices'
import { isDomvaraPositionFresh, useDomvaraPositions } from '@/media/location/peoplePositions'
import {
  forgetViewers,
  hidePlace,
  hidePlaceFrom,
  showPlace,
  showPlaceTo,
  usePlaceChoice,
} from '@/media/location/placeChoice'
import { testGps } from '@/media/testing/gps'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { control, encryption } from '@/xmpp/ports'
import { noteRosterLoaded } from '@/xmpp/roster/knownPeople'

const people = ['boris', 'clara', 'dora', 'egor', 'fedor', 'galja']

let sent: string[]
let sealing: number
let gps: ReturnType<typeof testGps>
/** When the user hid himself, as the server has it; or "silence". */
let noted: string | undefined
/** Whom he hides from on another device, as the server has it. */
let hiddenFrom: Element[]
/** The same, encrypted. */
let sealedNotes: Element[]
const undo: (() => void)[] = []
beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
  sent = []
  sealing = 0
  gps = testGps()
  undo.push(
    encryption.canEncrypt.connect(() => true),
    encryption.isReady.connect(() => true),
    control.seal.connect(async (_kind, to, _type, child) => {
      expect(++sealing).toBeLessThanOrEqual(4)
      await new Promise((resolve) => setTimeout(resolve, 100))
      sealing--
      if (to.startsWith('dora')) throw new Error('Не удалось проверить получателя')
      return [child]
    }),
  )
  const send = (stanza: Element) => {
    const { name, attrs } = findGeoElement(stanza)!
    return Promise.resolve(void sent.push(`${stanza.attrs.to!.split('@')[0]} ${name} ${attrs.lat ?? ''}`.trim()))
  }
  noted = undefined
  hiddenFrom = []
  sealedNotes = []
  const request = async (iq: Element, timeoutMs: number) => {
    if (noted === 'silence')
      return new Promise((_resolve, reject) => setTimeout(reject, timeoutMs, new Error('Timeout')))
    const answer = (items: Element[]) => xml('iq', {}, xml('pubsub', { xmlns: NS.PUBSUB }, xml('items', {}, ...items)))
    if (String(iq).includes('geo:people:1')) return answer(sealedNotes)
    if (String(iq).includes('geo:people:0')) return answer(hiddenFrom)
    if (iq.attrs.type === 'set') noted = /hidden:0" at="(\d+)"/.exec(String(iq))?.[1]
    return answer(noted ? [xml('item', {}, xml('hidden', { xmlns: 'urn:tremzor:geo:hidden:0', at: noted }))] : [])
  }
  const noEvents = { on: () => {}, removeListener: () => {} }
  setXmpp({ send, iqCaller: { request }, ...noEvents } as unknown as XmppClient)
  useSession.getState().setOnline('anna@kavinta.test/here')
  useSession
    .getState()
    .setContacts([
      ...people.map((name) => ({ jid: `${name}@kavinta.test`, name, subscription: 'both' })),
      { jid: 'stranger@kavinta.test', name: 'Чужой' },
    ])
  noteRosterLoaded()
  undo.push(startLiveGeoSharing())
})
afterEach(async () => {
  hidePlace()
  await later(5000) // everybody is told
  for (const stop of undo.splice(0)) stop()
  setXmpp(null)
  forgetAccountValues()
  useSession.getState().reset()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

const later = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const told = () => sent.splice(0).toSorted()
const reached = (what: string) => ['boris', 'clara', 'egor', 'fedor', 'galja'].map((name) => `${name} ${what}`)
const share = (on: boolean) => (on ? showPlace() : hidePlace())

test('contacts get the position with every move and every 15 seconds, until it is turned off', async () => {
  gps.moveTo({ latitude: 1, longitude: 1 })
  expect(gps.watchers.size).toBe(0)
  share(true)
  gps.moveTo({ latitude: 50, longitude: 30 })
  await later(1000)
  expect(told()).toEqual(reached('geo-pos 50'))
  gps.moveTo({ latitude: 50.0002, longitude: 30 })
  await later(1000)
  expect(told()).toEqual([])
  gps.moveTo({ latitude: 50.001, longitude: 30 })
  await later(1000)
  expect(told()).toEqual(reached('geo-pos 50.001'))

  await later(120_000)
  expect(new Set(told())).toEqual(new Set(reached('geo-pos 50.001')))
  expect(useDomvaraPositions.getState().map((position) => isDomvaraPositionFresh(position))).toEqual([true])

  share(false)
  await later(60_000)
  expect(told()).toEqual(['anna geo-off', ...reached('geo-off')])
  expect(useDomvaraPositions.getState()[0]!.sharing).toBe(false)
  expect(gps.watchers.size).toBe(0)
})

test('a round that is under way goes on with the newest position; none goes out once sharing is off', async () => {
  share(true)
  gps.moveTo({ latitude: 50, longitude: 30 })
  await later(50)
  gps.moveTo({ latitude: 51, longitude: 30 })
  gps.moveTo({ latitude: 52, longitude: 30 })
  await later(2000)
  expect(sent.filter((line) => line.endsWith(' 51'))).toEqual([])
  expect(new Set(sent.slice(-5))).toEqual(new Set(reached('geo-pos 52')))
  told()
  gps.moveTo({ latitude: 53, longitude: 30 })
  await later(50)
  share(false)
  await later(2000)
  expect(told()).toEqual(['anna geo-off', ...reached('geo-off')])
})

test('whoever signs out is hidden before he is gone, and is seen again the next time', async () => {
  share(true)
  gps.moveTo({ latitude: 50, longitude: 30 })
  await later(50) // the first round is still under way
  const goodbye = Promise.all([...signOutSteps].map((step) => step()))
  await later(1000)
  await goodbye
  expect(sent.slice(-6, -1).toSorted()).toEqual(reached('geo-off'))
  expect(sent.at(-1)).toBe('anna geo-off') // the own other devices name this one no longer
  expect(gps.watchers.size).toBe(0)
  expect(usePlaceChoice.getState().geoShare).toBe(true)
})

test('tells why there is no position, and nobody else gets the last one as if it were of this moment', async () => {
  share(true)
  gps.moveTo({ latitude: 50, longitude: 30 })
  await later(1000)
  told()
  gps.fail(3)
  await later(60_000)
  expect(told()).toEqual([])
  expect(useGeoShareStatus.getState()).toEqual({ fix: false, error: 'GPS не ответил' })
  gps.moveTo({ latitude: 1, longitude: 1 })
  expect(useGeoShareStatus.getState()).toEqual({ fix: true, error: null })
})

const copyOf = (device: string, to?: string) =>
  xml(
    'message',
    { from: 'anna@kavinta.test', to: 'anna@kavinta.test/here' },
    xml(
      'sent',
      { xmlns: NS.CARBONS },
      xml(
        'forwarded',
        { xmlns: NS.FORWARD },
        xml(
          'message',
          { type: 'chat', from: `anna@kavinta.test/${device}`, to: to && `${to}@kavinta.test` },
          xml('control', { xmlns: CONTROL_NS, kind: 'geo' }),
        ),
      ),
    ),
  )

test('whoever hides is hidden on all own devices; an older one that goes on is named', async () => {
  vi.setSystemTime(Date.now() + 1000)
  const look = noteOwnPositions(remindOwnDevices)
  const shown = () => ownSharers(useOwnSharers.getState(), Date.now())
  look(copyOf('tremzorchat.phone1', 'boris'))
  expect(shown()).toEqual([]) // that may have been a question about a meeting
  look(copyOf('tremzorchat.phone1', 'clara'))
  expect(shown()).toEqual(['приложение'])
  expect(sent).toEqual([]) // nobody here has decided anything

  hidePlaceFrom(['boris@kavinta.test']) // the phone doesn't
  hidePlace()
  await later(1000)
  expect(sent.at(-1)).toBe('anna geo-off')
  expect(told()).toEqual(['anna geo-off', ...reached('geo-off')])
  look(copyOf('tremzorchat.phone1')) // its answer
  expect(shown()).toEqual([])

  for (const to of ['boris', 'clara']) look(copyOf('tremzorchat.web.old111', to)) // it was away
  await later(1000)
  expect([told(), shown()]).toEqual([['anna geo-off'], ['браузер']])
  await later(60_000)
  expect(shown()).toEqual([])
})

test('nobody is told that he is hidden before his other devices had time to show that he is not', async () => {
  const isHidden = () => isSilentElsewhere(useOwnSharers.getState(), Date.now())
  expect(isHidden()).toBe(false)
  await later(21_000)
  expect(isHidden()).toBe(true)
  noteOwnPositions(remindOwnDevices)(copyOf('tremzorchat.phone1', 'boris')) // the first of several, or a question
  expect(isHidden()).toBe(false)
  await later(21_000)
  expect(isHidden()).toBe(true)
  useSession.setState({ conn: 'offline' })
  expect(isHidden()).toBe(false)
})

test('a device is hidden by another one, and answers, unless the user decided there later to be seen', async () => {
  const before = Date.now()
  await later(1000)
  share(true)
  gps.moveTo({ latitude: 50, longitude: 30 })
  await later(1000)
  told()
  takeHiding('anna@kavinta.test/phone', 0) // it has signed out
  takeHiding('anna@kavinta.test/phone', before)
  expect(usePlaceChoice.getState().geoShare).toBe(true)
  takeHiding('anna@kavinta.test/phone', Date.now())
  await later(5000)
  expect(usePlaceChoice.getState().geoShare).toBe(false)
  expect(sent.at(-1)).toBe('anna geo-off')
  expect(told()).toEqual(['anna geo-off', ...reached('geo-off')])
})

test('a device that was away when the user hid himself shows him to nobody, also while the server is silent', async () => {
  share(true)
  gps.moveTo({ latitude: 50, longitude: 30 })
  await later(1000)
  told()
  noted = 'silence'
  gps.moveTo({ latitude: 51, longitude: 30 })
  await later(60_000)
  expect(told()).toEqual([])
  noted = String(Date.now())
  gps.moveTo({ latitude: 52, longitude: 30 })
  await later(30_000)
  expect(usePlaceChoice.getState().geoShare).toBe(false)
  expect(new Set(told())).toEqual(new Set(['anna geo-off', ...reached('geo-off')]))
})

test('a hiding is noted for the devices that are away, with the next line if there is none; a newer one stays', async () => {
  share(true)
  useSession.getState().setReconnecting()
  await later(1000)
  share(false)
  const hidden = Date.now()
  await later(1000)
  expect(noted).toBeUndefined()
  useSession.getState().setOnline('anna@kavinta.test/here')
  await later(1000)
  expect(noted).toBe(String(hidden))
  noted = String(hidden + 5000)
  useSession.getState().setReconnecting()
  useSession.getState().setOnline('anna@kavinta.test/here')
  await later(1000)
  expect(noted).toBe(String(hidden + 5000))
})

test('a hiding without a line reaches the devices that are away, also if he has shown himself here since', async () => {
  share(true)
  useSession.getState().setReconnecting()
  await later(1000)
  share(false)
  const hidden = Date.now()
  await later(1000)
  share(true)
  useSession.getState().setOnline('anna@kavinta.test/here')
  await later(1000)
  expect(noted).toBe(String(hidden))
  expect(usePlaceChoice.getState().geoShare).toBe(true)
})

test('after the update nobody sees the user from whom he hid on any device, whenever that one is updated', async () => {
  const signInAgain = async () => {
    useSession.setState({ jid: null })
    forgetAccountValues()
    noteRosterLoaded()
    useSession.setState({ jid: 'anna@kavinta.test/here' })
    gps.moveTo({ latitude: 50, longitude: 30 })
    await later(30_000)
    return new Set(told())
  }
  const note = xml('encrypted', { xmlns: NS.OMEMO }, xml('header', {}, xml('key', { rid: '1' })), xml('payload'))
  const lines = ['urn:tremzor:geo:people:1', 'clara@kavinta.test 7 hidden sent', 'egor@kavinta.test 7 seen sent']
  undo.push(
    encryption.getDeviceId.connect(() => 1),
    encryption.isTrusted.connect(() => true),
    encryption.decryptMessage.connect(async () => ({ is: 'text', text: lines.splice(0).join('\n') })), // once
  )
  localStorage.clear()
  const stored = {
    'tremzor.geoSharer': ['anna@kavinta.test', '5'],
    'tremzor.geoEarlier': ['boris@kavinta.test'], // his were the exceptions in the settings
    'tremzor.geoBefore': { geoShare: true, geoDeny: ['galja@kavinta.test'] },
    'tremzor.geoUnsent.anna@kavinta.test': ['fedor@kavinta.test 5 hidden', 'egor@kavinta.test 5 hidden sent'],
  }
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, JSON.stringify(value))
  noted = 'silence'
  expect(await signInAgain()).toEqual(new Set())
  noted = undefined
  sealedNotes = [xml('item', { id: '2' }, note)]
  const person = xml('person', { xmlns: 'urn:tremzor:geo:people:0', hidden: 'true', at: '3' })
  hiddenFrom = [xml('item', { id: 'boris@kavinta.test' }, person)]
  const seen = new Set(['galja geo-pos 50'])
  expect(await signInAgain()).toEqual(seen)
  sealedNotes = hiddenFrom = []
  expect(await signInAgain()).toEqual(seen)
})

test('where the note of another device stays closed, the user ticks each person himself', async () => {
  undo.push(encryption.getDeviceId.connect(() => 1))
  const signInAgain = async (...ids: string[]) => {
    localStorage.removeItem('tremzor.geoNotes.anna@kavinta.test')
    sealedNotes = ids.map((id) => xml('item', { id }, xml('encrypted', { xmlns: NS.OMEMO })))
    useSession.getState().setReconnecting()
    useSession.getState().setOnline('anna@kavinta.test/here')
    await later(1000)
    return usePlaceChoice.getState()
  }
  await signInAgain()
  share(true)
  const { geoSeenBy } = await signInAgain('2')
  expect(geoSeenBy).toHaveLength(6) // who shows his place goes on
  share(false)
  expect(await signInAgain('1')).toMatchObject({ geoSeenBy, geoDeny: [] }) // this device's own
  expect(await signInAgain('1', '2')).toMatchObject({ geoSeenBy: undefined, geoDeny: geoSeenBy })
})

test('whoever becomes a contact later waits for a word, also when he was one before', async () => {
  const [boris, vera] = ['boris', 'vera'].map((name) => ({ jid: `${name}@kavinta.test`, name, subscription: 'both' }))
  const { setContacts, removeContacts } = useSession.getState()
  undo.push(formerContactHearers.join(forgetViewers))
  const seenBy = async (latitude: number) => {
    gps.moveTo({ latitude, longitude: 30 })
    await later(5000)
    return new Set(told().map((line) => line.split(' ')[0]))
  }
  share(true)
  expect(await seenBy(50)).toEqual(new Set(['boris', 'clara', 'egor', 'fedor', 'galja']))
  removeContacts([boris!.jid])
  setContacts([boris!, vera!])
  await later(5000)
  told()
  expect(await seenBy(51)).toEqual(new Set(['clara', 'egor', 'fedor', 'galja']))
  showPlaceTo(vera!.jid)
  expect(await seenBy(52)).toEqual(new Set(['clara', 'egor', 'fedor', 'galja', 'vera']))
  share(false)
  await later(5000)
  told()
  share(true)
  expect(await seenBy(53)).toEqual(new Set(['clara', 'egor', 'fedor', 'galja', 'vera']))
})

test('a round that is under way passes by whoever is denied meanwhile', async () => {
  share(true)
  gps.moveTo({ latitude: 50, longitude: 30 })
  await later(50) // it is being encrypted for him
  hidePlaceFrom(['boris@kavinta.test'])
  await later(5000)
  expect(sent.filter((line) => line.startsWith('boris'))).toEqual(['boris geo-off'])
  expect(new Set(sent)).toEqual(new Set(['boris geo-off', ...reached('geo-pos 50').slice(1)]))
})

test('who signs in next is seen by nobody until he decides so himself; the first one still is', () => {
  const signIn = (name: string) => {
    useSession.getState().reset()
    useSession.getState().setOnline(`${name}@kavinta.test/here`)
    return gps.watchers.size
  }
  share(true)
  expect([signIn('anna'), signIn('boris')]).toEqual([1, 0])
  hidePlace()
  expect(signIn('anna')).toBe(1)
})

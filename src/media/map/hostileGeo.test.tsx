import fc from 'fast-check'
import { act } from 'react'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { tries } from '@/core/testing/tries'
import { mount } from '@/look/testing/mount'
import { resetGeoSession, startGeoSession } from '@/media/location/geoLink'
import { changeGeoSession, findGeoPin, MY_PIN, putGeoPin, useGeoSession } from '@/media/location/geoSession'
import { continueTrack } from '@/media/location/geoTrail'
import { handleGeoMessage } from '@/media/location/handleGeoMessage'
import { useDomvaraPositions } from '@/media/location/peoplePositions'
import { GpsLinkOverlay } from '@/media/map/GpsLinkOverlay'
import { OwnPeopleMap } from '@/media/map/OwnPeopleMap'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { control } from '@/xmpp/ports'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const room = 'club@groups.kavinta.test'

let unplug: () => void
beforeEach(() => {
  unplug = control.isAuthenticated.connect(() => true)
  useSession.getState().setOnline(`${anna}/here`)
  useSession.getState().setContacts([
    { jid: boris, name: 'Боря', subscription: 'both' },
    { jid: room, name: 'Клуб', kind: 'group', mucNick: 'Аня' },
  ])
})
afterEach(() => {
  unplug()
  resetGeoSession()
  forgetAccountValues()
  useSettings.getState().patch({ geoMapTiles: false })
  useSession.getState().reset()
})

const number = fc.oneof(
  { weight: 3, arbitrary: fc.double({ min: -90, max: 90 }).map(String) },
  fc.constantFrom('90', '-90', '180', '-180', '-0', '1e300', '-1e308', 'Infinity', '0x10', ' ', '1,5'),
  fc.double().map(String),
)
const word = fc.oneof(
  fc.constantFrom('', 'here', 'wait', '1', 'me', anna, '__proto__', 'constructor', '😀'.repeat(50), 'x'.repeat(50_000)),
  fc.string({ unit: 'binary' }),
)
const numbers = {
  lat: number,
  lon: number,
  spd: number,
  hdg: number,
  acc: number,
  alt: number,
  bat: number,
  mx: number,
}
const words = { icon: word, nick: word, st: word, kind: word, off: word }
const elements = fc.array(
  fc
    .tuple(
      fc.constantFrom('geo-pos', 'geo-pos', 'geo-pos', 'geo-ask', 'geo-ok', 'geo-off', 'geo-meet', 'geo-status'),
      fc.record(
        { session: fc.oneof(fc.constantFrom('g1', 'domvara'), word), ...numbers, ...words },
        { requiredKeys: ['lat', 'lon'] },
      ),
    )
    .map(([name, attrs]) => xml(name, { xmlns: NS.GEO, ...attrs })),
  { minLength: 10, maxLength: 10 },
)

const arrives = (from: string, element: Element) =>
  expect(handleGeoMessage(xml('message', { from, type: from.startsWith(room) ? 'groupchat' : 'chat' }, element))).toBe(
    true,
  )

/** The user shows herself to Boris, and sees him. */
function startLink(): void {
  forgetAccountValues()
  startGeoSession(boris, { session: 'g1', open: true })
  changeGeoSession({ mySharing: true })
  const track = continueTrack(undefined, { lat: 55.75, lon: 37.62 }, {})
  putGeoPin({ ...MY_PIN, ...track, name: 'anna', nick: 'anna', icon: 'poop', status: '', sharing: true })
  arrives(boris, xml('geo-pos', { xmlns: NS.GEO, session: 'g1', lat: '55', lon: '37' }))
}

test('whatever a contact sends, both maps are drawn and the user stays where she is', () => {
  useSettings.getState().patch({ geoMapTiles: true })
  fc.assert(
    fc.property(elements, (said) => {
      startLink()
      const mine = findGeoPin(MY_PIN)
      const unmount = mount(
        <>
          <GpsLinkOverlay />
          <OwnPeopleMap variant="overlay" />
        </>,
      )
      try {
        for (const element of said) {
          act(() => arrives(boris, element))
          const maps = [...document.querySelectorAll('.map')]
          expect(maps).toHaveLength(2)
          for (const { innerHTML } of maps) expect(innerHTML).not.toMatch(/NaN|Infinity|x{25}/)
        }
        expect(findGeoPin(MY_PIN)).toBe(mine)
      } finally {
        unmount()
      }
    }),
    tries(8),
  )
})

test('nobody else gets the user’s place, opens a map, or moves a contact', () => {
  const sender = fc.constantFrom(
    'eve@kavinta.test',
    `eve@kavinta.test/${boris}`,
    `${room}/${boris}`,
    `${room}/me`,
    `${anna}/there`,
  )
  fc.assert(
    fc.property(sender, elements, (from, said) => {
      startLink()
      const link = useGeoSession.getState()
      const [his] = useDomvaraPositions.getState()
      for (const element of said) {
        arrives(from, element)
        // A question may wait beside it.
        expect({ ...useGeoSession.getState(), pendingAsk: null }).toEqual(link)
        expect(useDomvaraPositions.getState().filter(({ jid, mine }) => jid === boris || mine)).toEqual([his])
      }
    }),
    tries(150),
  )
})

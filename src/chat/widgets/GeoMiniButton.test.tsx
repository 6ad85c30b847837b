import { act } from 'react'
import { afterEach, expect, test } from 'vitest'
import { GeoMiniButton } from '@/chat/widgets/GeoMiniButton'
import { mount } from '@/look/testing/mount'
import { resetGeoSession, startGeoSession } from '@/media/location/geoLink'
import { changeGeoSession, putGeoPin } from '@/media/location/geoSession'
import { continueTrack } from '@/media/location/geoTrail'

const room = 'club@groups.kavinta.test'
let unmount = () => {}
afterEach(() => {
  unmount()
  resetGeoSession()
})

test('shows the way to a map that somebody uses, with the first three icons', () => {
  unmount = mount(<GeoMiniButton peer={room} />)
  const text = () => document.querySelector('[title="Связь GPS"]')?.textContent
  act(() => startGeoSession(room, { session: 'g1', open: false }))
  expect(text()).toBeUndefined()

  const track = continueTrack(undefined, { lat: 1, lon: 2 }, {})
  for (const [nick, icon] of Object.entries({ Аня: 'cat', Боря: 'dog', Вика: 'fox', Гоша: 'owl' }))
    act(() => putGeoPin({ ...track, key: nick, mine: false, name: nick, nick, icon, status: '', sharing: true }))
  expect(text()).toBe('🐱🐶🦊')

  act(() => changeGeoSession({ pins: [], open: true }))
  expect(text()).toBe('')
  act(() => startGeoSession('boris@kavinta.test', { session: 'g2', open: true }))
  expect(text()).toBeUndefined()
})

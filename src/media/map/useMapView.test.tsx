import { act } from 'react'
import { expect, test } from 'vitest'
import { mount } from '@/look/testing/mount'
import { placeOnMap } from '@/media/map/mapView'
import { type MapControl, useMapView } from '@/media/map/useMapView'

test('on a map that turns out narrower everybody is in view all the same, and not under its buttons', () => {
  const people = [
    { lat: 55.751, lon: 37.61 },
    { lat: 55.753, lon: 37.6203 },
  ]
  let map: MapControl
  function Map() {
    map = useMapView({ zoom: 15, height: 280, me: people[0], all: people })
    return null
  }
  const unmount = mount(<Map />)
  act(() => map.resize(356, 338))
  const [west, east] = people.map((point) => placeOnMap(map.view, point).left)
  expect(west).toBeGreaterThan(20)
  expect(east).toBeLessThan(356 - 74)
  unmount()
})

import { expect, test } from 'vitest'
import { placeOnMap, pointAt, tileBox, tilePath, viewAround, visibleTiles, zoomed } from '@/media/map/mapView'
import { haversineMeters, latToTileY, lonToTileX, tileXToLon, tileYToLat } from '@/media/map/mercator'

const view = { zoom: 15, center: { lat: 55.75, lon: 37.62 }, width: 600, height: 400, turn: 0 }

test('numbers tiles as the tile server does', () => {
  expect([lonToTileX(37.62, 15), latToTileY(55.75, 15)].map(Math.floor)).toEqual([19808, 10244])
  expect([latToTileY(90, 3), latToTileY(-90, 3)].map((y) => Math.round(y * 10) / 10)).toEqual([0, 8])
  expect(tileXToLon(lonToTileX(37.62, 15), 15)).toBeCloseTo(37.62, 9)
  expect(tileYToLat(latToTileY(55.75, 15), 15)).toBeCloseTo(55.75, 9)
  expect(haversineMeters(55.7558, 37.6173, 59.9311, 30.3609) / 1000).toBeCloseTo(631.74)
  expect(haversineMeters(0, 0, 0, 180)).toBeCloseTo(Math.PI * 6_371_000)
})

test('the world goes on at its edge, but not above it', () => {
  const edge = { ...view, zoom: 3, center: { lat: 84, lon: -179.9 } }
  const tiles = visibleTiles(edge)
  expect(new Set(tiles.map(({ row }) => row))).toEqual(new Set([0, 1, 2, 3]))
  expect(tilePath(tiles[0]!)).toBe('/3/5/0.png')
  expect(placeOnMap(edge, { lat: 84, lon: 179.9 }).left).toBeCloseTo(300 - (0.2 / 360) * 8 * 256)
})

test('tiles lie side by side, also those of another zoom', () => {
  const tile = { zoom: 15, column: 19808, row: 10244 }
  const { left, width } = tileBox(view, tile)
  expect(width).toBe(256)
  expect(tileBox(view, { ...tile, column: 19809 }).left).toBe(left + 256)
  expect(tileBox({ ...view, zoom: 16 }, tile).width).toBe(512)
})

test.each([0, 90, -37])('finds the tapped point on a map turned by %d degrees', (turn) => {
  const point = pointAt({ ...view, turn }, { x: 120, y: -80 })
  const { left, top } = placeOnMap({ ...view, turn }, point)
  expect([left, top]).toEqual([expect.closeTo(420), expect.closeTo(120)])
  if (turn === 90) expect(point.lon).toBeLessThan(view.center.lon) // north is on the right
})

test('zooming keeps what lies under the pointer, and ends at both limits', () => {
  const at = { x: 100, y: 50 }
  const nearer = zoomed(view, 1, at)
  expect(nearer.zoom).toBe(16)
  expect(pointAt(nearer, at)).toEqual({
    lat: expect.closeTo(pointAt(view, at).lat, 9),
    lon: expect.closeTo(pointAt(view, at).lon, 9),
  })
  expect([zoomed(view, 9).zoom, zoomed(view, -20).zoom]).toEqual([18, 3])
})

test('shows everybody, from farther away where they must', () => {
  const near = [view.center, { lat: 55.752, lon: 37.622 }]
  expect(viewAround(view, near)).toMatchObject({
    zoom: 15,
    center: { lat: expect.closeTo(55.751), lon: expect.closeTo(37.621) },
  })
  const cities = [view.center, { lat: 59.93, lon: 30.36 }]
  const far = viewAround(view, cities)
  expect(far.zoom).toBe(5)
  for (const city of cities) expect(placeOnMap(far, city).top).toBeGreaterThan(40)
})

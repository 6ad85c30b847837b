import {
  type GeoPoint,
  latToTileY,
  lonToTileX,
  MAX_ZOOM,
  MIN_ZOOM,
  clampNumber,
  TILE,
  tileXToLon,
  tileYToLat,
} from '@/media/map/mercator'

/** What a map shows. */
export interface MapView {
  zoom: number
  center: GeoPoint
  /** In pixels, as are all places and ways on the map. */
  width: number
  height: number
  /** Degrees clockwise by which the map is turned. */
  turn: number
}

/** From the middle of the map to the right and down. */
export interface Offset {
  x: number
  y: number
}

function turned({ x, y }: Offset, degrees: number): Offset {
  const [sin, cos] = [Math.sin((degrees * Math.PI) / 180), Math.cos((degrees * Math.PI) / 180)]
  return { x: x * cos - y * sin, y: x * sin + y * cos }
}

export function placeOnMap({ zoom, center, width, height, turn }: MapView, { lat, lon }: GeoPoint) {
  const world = 2 ** zoom
  const ahead = lonToTileX(lon, zoom) - lonToTileX(center.lon, zoom)
  const nearest = ahead - Math.round(ahead / world) * world // the world repeats sideways
  const way = { x: nearest * TILE, y: (latToTileY(lat, zoom) - latToTileY(center.lat, zoom)) * TILE }
  const { x, y } = turned(way, turn)
  return { left: width / 2 + x, top: height / 2 + y }
}

/** The point of the earth under a place on the map. */
export function pointAt({ zoom, center, turn }: MapView, offset: Offset): GeoPoint {
  const { x, y } = turned(offset, -turn)
  const lon = tileXToLon(lonToTileX(center.lon, zoom) + x / TILE, zoom)
  const row = clampNumber(latToTileY(center.lat, zoom) + y / TILE, 0, 2 ** zoom)
  return { lat: tileYToLat(row, zoom), lon: lon - Math.round(lon / 360) * 360 }
}

/** The view one or more steps nearer or farther; what lies at `offset` stays there. */
export function zoomed(view: MapView, steps: number, offset: Offset = { x: 0, y: 0 }): MapView {
  const zoom = clampNumber(view.zoom + steps, MIN_ZOOM, MAX_ZOOM)
  const next = { ...view, zoom, center: pointAt(view, offset) }
  return { ...next, center: pointAt(next, { x: -offset.x, y: -offset.y }) }
}

/** The plain average, none of nothing. */
export function middleOf(points: readonly GeoPoint[]): GeoPoint | undefined {
  const average = (key: keyof GeoPoint) => points.reduce((sum, point) => sum + point[key], 0) / points.length
  return points.length > 0 ? { lat: average('lat'), lon: average('lon') } : undefined
}

/** Room for what stands around a point, and at the sides for the map's buttons. */
const MARGIN = { side: 76, top: 48 }

/** The view around the points, from farther away when they don't fit. */
export function viewAround(view: MapView, points: readonly GeoPoint[]): MapView {
  const around = { ...view, center: middleOf(points) ?? view.center }
  const fits = points.every((point) => {
    const { left, top } = placeOnMap(around, point)
    const inside = (at: number, size: number, margin: number) => at >= margin && at <= size - margin
    return inside(left, view.width, MARGIN.side) && inside(top, view.height, MARGIN.top)
  })
  return fits || view.zoom <= MIN_ZOOM ? around : viewAround({ ...view, zoom: view.zoom - 1 }, points)
}

export interface Tile {
  zoom: number
  /** Below 0 and beyond the last one, the world begins anew. */
  column: number
  row: number
}

export function visibleTiles({ zoom, center, width, height }: MapView): Tile[] {
  const range = (middle: number, size: number) => {
    const first = Math.floor(middle - size / 2 / TILE) - 1
    const last = Math.ceil(middle + size / 2 / TILE) + 1
    return Array.from({ length: last - first + 1 }, (_, n) => first + n)
  }
  const rows = range(latToTileY(center.lat, zoom), height).filter((row) => row >= 0 && row < 2 ** zoom)
  const columns = range(lonToTileX(center.lon, zoom), width)
  return rows.flatMap((row) => columns.map((column) => ({ zoom, column, row })))
}

/** Where a tile lies on a map that isn't turned. One of another zoom is stretched or shrunk to fit. */
export function tileBox({ zoom, center, width, height }: MapView, tile: Tile) {
  const size = TILE * 2 ** (zoom - tile.zoom)
  const left = width / 2 - lonToTileX(center.lon, zoom) * TILE + tile.column * size
  const top = height / 2 - latToTileY(center.lat, zoom) * TILE + tile.row * size
  // Whole pixels on both sides: no gap shows between neighbours.
  const [x, y] = [Math.round(left), Math.round(top)]
  return { left: x, top: y, width: Math.round(left + size) - x, height: Math.round(top + size) - y }
}

/** Its path on the tile server. */
export function tilePath({ zoom, column, row }: Tile): string {
  const world = 2 ** zoom
  return `/${zoom}/${((column % world) + world) % world}/${row}.png`
}

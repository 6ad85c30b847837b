/** In degrees. */
export interface GeoPoint {
  lat: number
  lon: number
}

export const TILE = 256
export const MIN_ZOOM = 3
export const MAX_ZOOM = 18
/** The projection ends there: its square holds no pole. */
const MAX_LATITUDE = 85.05
const EARTH_RADIUS = 6_371_000

export const clampNumber = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value))

const radians = (degrees: number) => (degrees * Math.PI) / 180
const degrees = (angle: number) => (angle * 180) / Math.PI

/** In tiles from the left edge of the world. */
export const lonToTileX = (lon: number, zoom: number): number => ((lon + 180) / 360) * 2 ** zoom

/** In tiles from the upper edge of the world. */
export function latToTileY(lat: number, zoom: number): number {
  const angle = radians(clampNumber(lat, -MAX_LATITUDE, MAX_LATITUDE))
  return ((1 - Math.log(Math.tan(angle) + 1 / Math.cos(angle)) / Math.PI) / 2) * 2 ** zoom
}

export const tileXToLon = (x: number, zoom: number): number => (x / 2 ** zoom) * 360 - 180

export const tileYToLat = (y: number, zoom: number): number =>
  degrees(Math.atan(Math.sinh(Math.PI - (2 * Math.PI * y) / 2 ** zoom)))

/** In metres, along the surface. */
export function haversineMeters(lat1: number, lon1: number, lat2: number, lon2: number): number {
  const [from, to] = [radians(lat1), radians(lat2)]
  const half = Math.sin((to - from) / 2) ** 2 + Math.cos(from) * Math.cos(to) * Math.sin(radians(lon2 - lon1) / 2) ** 2
  return 2 * EARTH_RADIUS * Math.asin(Math.min(1, Math.sqrt(half)))
}

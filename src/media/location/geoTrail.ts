import { type GeoPoint, haversineMeters } from '@/media/map/mercator'

export interface TrailPoint extends GeoPoint {
  ts: number
}

interface SpeedSample {
  ts: number
  /** Metres per second. */
  ms: number
}

const TRAIL_MS = 5 * 60_000
const TRAIL_POINTS = 40
const SPEEDS_MS = 3 * 60 * 60_000
const SPEED_SAMPLES = 800
/** Below it somebody stands, and the device only reports its own errors. */
const SLOWEST = 0.5
/** Faster ones are leaps of the position, not speeds. */
const FASTEST = 55
const ROUGH_ACCURACY = 45

export const appendGeoTrail = (trail: readonly TrailPoint[], { lat, lon }: GeoPoint, now: number): TrailPoint[] =>
  [...trail, { lat, lon, ts: now }].filter(({ ts }) => now - ts < TRAIL_MS).slice(-TRAIL_POINTS)

/** Where somebody is and was, and how fast. Speeds are metres per second. */
export interface Track extends TrailPoint {
  trail: readonly TrailPoint[]
  speed?: number
  speeds: readonly SpeedSample[]
  /** The highest of the last hours. */
  maxSpeed?: number
}

/** What a device tells about its own movement. */
interface Told {
  speed?: number
  accuracy?: number
  maxSpeed?: number
}

function speedBetween(from: TrailPoint, to: GeoPoint, now: number): number | undefined {
  const seconds = (now - from.ts) / 1000
  return seconds >= 1.2 && seconds <= 90 ? haversineMeters(from.lat, from.lon, to.lat, to.lon) / seconds : undefined
}

export function updateGeoSpeeds(
  before: Pick<Track, 'lat' | 'lon' | 'ts' | 'speeds'> | undefined,
  point: GeoPoint,
  { speed: told, accuracy = 0, maxSpeed = 0 }: Told,
  now: number,
): Pick<Track, 'speed' | 'speeds' | 'maxSpeed'> {
  const trusted = told !== undefined && told >= SLOWEST && accuracy <= ROUGH_ACCURACY
  const speed = trusted ? told : before && speedBetween(before, point, now)
  const counts = speed !== undefined && speed >= SLOWEST && speed <= FASTEST
  const speeds = [...(before?.speeds ?? []), ...(counts ? [{ ts: now, ms: speed }] : [])]
    .filter(({ ts }) => now - ts <= SPEEDS_MS)
    .slice(-SPEED_SAMPLES)
  const highest = speeds.reduce((most, { ms }) => Math.max(most, ms), maxSpeed)
  return { speed, speeds, maxSpeed: highest >= SLOWEST ? highest : undefined }
}

/** The track after one more position. */
export const continueTrack = (before: Track | undefined, point: GeoPoint, told: Told, now = Date.now()): Track => ({
  lat: point.lat,
  lon: point.lon,
  ts: now,
  trail: appendGeoTrail(before?.trail ?? [], point, now),
  ...updateGeoSpeeds(before, point, told, now),
})

import type { Movement } from '@/media/location/geoElements'
import type { GeoPoint } from '@/media/map/mercator'

/** Where the device is, as far as it knows. */
export interface Fix extends GeoPoint, Movement {
  /** Metres. */
  altitude?: number
}

const FIRST_FIX_MS = 15_000
const NO_GPS = 'Нет GPS в этом устройстве'

function readFix({ coords }: GeolocationPosition): Fix {
  const { latitude: lat, longitude: lon, speed, heading, accuracy, altitude } = coords
  return {
    lat,
    lon,
    speed: speed ?? undefined,
    heading: heading === null || Number.isNaN(heading) ? undefined : heading, // NaN: standing
    accuracy,
    altitude: altitude ?? undefined,
  }
}

function gpsErrorText({ code }: GeolocationPositionError): string {
  if (code === 1) return 'Нет разрешения на GPS'
  return code === 3 ? 'GPS не ответил' : 'Точка не определилась'
}

/** The types promise one everywhere; old web views and plain http have none. */
const gps = (): Geolocation | undefined => navigator.geolocation as Geolocation | undefined

/** Running watches. Beside one, browsers answer a further request only once the device moves: its newest fix does. */
let watches = 0
let newestFix: Fix | undefined

export const currentFix = (): Promise<Fix> =>
  new Promise((resolve, reject) => {
    const source = gps()
    if (!source) return reject(new Error(NO_GPS))
    if (newestFix) return resolve(newestFix)
    source.getCurrentPosition(
      (position) => resolve(readFix(position)),
      (error) => reject(new Error(gpsErrorText(error))),
      { enableHighAccuracy: true, timeout: FIRST_FIX_MS },
    )
  })

interface FixListener {
  onFix: (fix: Fix) => void
  /** Gets the reason as a text for the user; watching goes on. */
  onError: (reason: string) => void
  /** How old a position may be, in milliseconds. */
  maximumAge: number
  /** Asked for a moment ago: a device at rest may not repeat it. */
  known?: Fix
}

/** The answer stops watching; none where there is nothing to watch. */
export function watchFixes({ onFix, onError, maximumAge, known }: FixListener): (() => void) | undefined {
  const source = gps()
  if (!source) {
    onError(NO_GPS)
    return undefined
  }
  const id = source.watchPosition(
    (position) => {
      newestFix = readFix(position)
      onFix(newestFix)
    },
    (error) => {
      newestFix = undefined
      onError(gpsErrorText(error))
    },
    { enableHighAccuracy: true, maximumAge },
  )
  watches++
  if (known) newestFix = known
  else if (newestFix) onFix(newestFix)
  return () => {
    source.clearWatch(id)
    if (--watches === 0) newestFix = undefined
  }
}

/** In whole percent; none where the platform doesn't tell. */
export async function batteryPercent(): Promise<number | undefined> {
  const { getBattery } = navigator as { getBattery?: () => Promise<{ level: number }> }
  try {
    const battery = await getBattery?.call(navigator)
    return battery && Math.round(battery.level * 100)
  } catch {
    return undefined
  }
}

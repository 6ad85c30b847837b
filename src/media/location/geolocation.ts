import { errorText } from '@/core/errorText'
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

function gpsError({ code }: GeolocationPositionError): Error {
  if (code === 1) return new Error('Нет разрешения на GPS')
  return new Error(code === 3 ? 'GPS не ответил' : 'Точка не определилась')
}

/** The types promise one everywhere; old web views and plain http have none. */
const gps = (): Geolocation | undefined => navigator.geolocation as Geolocation | undefined

export const currentFix = (): Promise<Fix> =>
  new Promise((resolve, reject) => {
    const source = gps()
    if (!source) return reject(new Error(NO_GPS))
    source.getCurrentPosition(
      (position) => resolve(readFix(position)),
      (error) => reject(gpsError(error)),
      { enableHighAccuracy: true, timeout: FIRST_FIX_MS },
    )
  })

interface FixListener {
  onFix: (fix: Fix) => void
  /** Gets the reason as a text for the user; watching goes on. */
  onError: (reason: string) => void
  /** How old a position may be, in milliseconds. */
  maximumAge: number
}

/** The answer stops watching; none where there is nothing to watch. */
export function watchFixes({ onFix, onError, maximumAge }: FixListener): (() => void) | undefined {
  const source = gps()
  if (!source) {
    onError(NO_GPS)
    return undefined
  }
  const id = source.watchPosition(
    (position) => onFix(readFix(position)),
    (error) => onError(errorText(gpsError(error))),
    { enableHighAccuracy: true, maximumAge },
  )
  return () => source.clearWatch(id)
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

import { vi } from 'vitest'

interface Place {
  latitude: number
  longitude: number
  speed?: number
}

/** Stands in for the device's GPS until `vi.unstubAllGlobals`. */
export function testGps() {
  const watchers = new Map<number, [PositionCallback, PositionErrorCallback | null | undefined]>()
  let ids = 0
  let place: Place = { latitude: 55.75, longitude: 37.62 }
  const position = () => ({ coords: { ...place, accuracy: 12.4 } }) as GeolocationPosition
  const failure = (code: number) => ({ code }) as GeolocationPositionError
  const gps = {
    /** Fails the next request for the current position. */
    refusal: 0,
    watchers,
    moveTo(next: Place) {
      place = next
      for (const [onFix] of watchers.values()) onFix(position())
    },
    fail(code: number) {
      for (const [, onError] of watchers.values()) onError?.(failure(code))
    },
  }
  const geolocation: Geolocation = {
    getCurrentPosition: (onFix, onError) => (gps.refusal ? onError?.(failure(gps.refusal)) : onFix(position())),
    watchPosition: (onFix, onError) => (watchers.set(++ids, [onFix, onError]), ids),
    clearWatch: (id) => void watchers.delete(id),
  }
  vi.stubGlobal('navigator', { geolocation })
  return gps
}

const HOUR_MS = 3_600_000

/** A list from the future tells that the clock was set back. */
export const isIceCacheFresh = (fetchedAt: number, now: number, maxAgeMs = HOUR_MS): boolean =>
  fetchedAt > 0 && now >= fetchedAt && now - fetchedAt < maxAgeMs

/** An empty list comes from a failure: never fresh, so that the next use asks again. */
export const iceCacheStamp = (count: number, now: number): number => (count > 0 ? now : 0)

import type { OwnDeviceRow } from '@/crypto/manager/deviceListing'

/** New devices come last: above the others, a thief's would move itself under a press that was meant for them. */
export function inOrderOf(shown: readonly OwnDeviceRow[] = [], now: readonly OwnDeviceRow[]): OwnDeviceRow[] {
  const places = new Map(shown.map(({ deviceId }, place) => [deviceId, place]))
  const placeOf = ({ deviceId }: OwnDeviceRow) => places.get(deviceId) ?? shown.length
  return now.toSorted((a, b) => placeOf(a) - placeOf(b))
}

import { planetArt } from '@/look/planets/planetArt'
import type { PlanetLevel } from '@/look/planets/planetLevels'

const addresses = new Map<number, string>()

/**
 * The body as the address of a still picture. A list of hundreds then costs one drawing for each level, where
 * `PlanetAvatar` adds fifty elements a row.
 */
export function planetPicture(planet: PlanetLevel): string {
  let address = addresses.get(planet.level)
  if (!address) {
    const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">${planetArt(planet, 'p', false)}</svg>`
    address = `data:image/svg+xml,${encodeURIComponent(picture)}`
    addresses.set(planet.level, address)
  }
  return address
}

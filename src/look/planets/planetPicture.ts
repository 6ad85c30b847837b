import { planetArt } from '@/look/planets/planetArt'
import type { PlanetLevel } from '@/look/planets/planetLevels'

/** So small, dust would be too fine to see. */
const COARSE =
  '<style>.planet-cloud>circle{opacity:1;transform:scale(2.4);transform-origin:center;transform-box:fill-box}</style>'

const addresses = new Map<number, string>()

/**
 * The body as the address of a still picture. A list of hundreds then costs one drawing for each level, where
 * `PlanetAvatar` adds fifty elements a row.
 */
export function planetPicture(planet: PlanetLevel): string {
  let address = addresses.get(planet.level)
  if (!address) {
    const art = COARSE + planetArt(planet, 'p', false)
    const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">${art}</svg>`
    address = `data:image/svg+xml,${encodeURIComponent(picture)}`
    addresses.set(planet.level, address)
  }
  return address
}

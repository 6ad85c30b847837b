import { planetArt } from '@/look/planets/planetArt'
import type { PlanetLevel } from '@/look/planets/planetLevels'

const addresses = new Map<number, string | null>()

/**
 * The body as the address of a still picture. A list of hundreds then costs one drawing for each level, where
 * `PlanetAvatar` adds fifty elements a row. None for a body with parts that move.
 */
export function planetPicture(planet: PlanetLevel): string | null {
  let address = addresses.get(planet.level)
  if (address === undefined) {
    const art = planetArt(planet, 'p', false)
    const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">${art}</svg>`
    address = /planet-(spin|ring)/.test(art) ? null : `data:image/svg+xml,${encodeURIComponent(picture)}`
    addresses.set(planet.level, address)
  }
  return address
}

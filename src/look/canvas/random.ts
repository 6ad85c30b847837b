/** A generator of numbers from 0 to below 1: the same seed gives the same ones in the same order. */
export function createPlanetRandom(seed: number): () => number {
  let state = seed >>> 0
  return () => {
    state = (state + 1831565813) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

/** A number from 0 to below 1 that belongs to the index. Different salts give unrelated ones. */
export function hashRandom(index: number, salt = 0): number {
  let hash = (Math.imul(index + 1, 374761393) + Math.imul(salt, 668265263)) >>> 0
  hash = Math.imul(hash ^ (hash >>> 13), 1274126177) >>> 0
  return ((hash ^ (hash >>> 16)) >>> 0) / 2 ** 32
}

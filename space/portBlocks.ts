/**
 * Blocks of ten ports for local servers in tests, from a random one on. Whoever listens on the first port of a block
 * has all of it.
 */
export function* portBlocks(): Generator<number> {
  const count = 70
  const first = Math.floor(Math.random() * count)
  for (let n = 0; n < count; n++) yield 15_300 + ((first + n) % count) * 10
}

/** How a test of random input runs: the same few inputs every time, or many new ones under `npm run fuzz`. */
export const tries = (count: number): { numRuns: number; seed: number } => ({
  numRuns: count * Number(import.meta.env.FUZZ_TIMES ?? 1),
  seed: Number(import.meta.env.FUZZ_SEED ?? 1),
})

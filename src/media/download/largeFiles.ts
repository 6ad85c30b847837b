import type { FetchProgress } from '@/core/net/readBody'

/** Larger pictures wait for a press: four of them at once fill the memory of a phone. */
export const MOST_UNASKED_BYTES = 20 * 1024 * 1024

export class LargeFile extends Error {
  constructor() {
    super('Файл большой, загрузится по нажатию')
  }
}

/** Ends a fetch whose file turns out larger. A shell that fetches by itself tells the size only at the end. */
export async function fetchWithin<T>(
  most: number | undefined,
  onProgress: FetchProgress | undefined,
  run: (report: FetchProgress) => Promise<T>,
): Promise<T> {
  let tooLarge: LargeFile | undefined
  const report: FetchProgress = (received, total) => {
    if (most !== undefined && total !== null && received < total && total > most) throw (tooLarge = new LargeFile())
    onProgress?.(received, total)
  }
  try {
    const result = await run(report)
    if (!tooLarge) return result
  } catch (error) {
    if (!tooLarge) throw error
  }
  throw tooLarge
}

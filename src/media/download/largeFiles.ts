import type { FetchProgress } from '@/core/net/readBody'

/**
 * Larger pictures and films wait for a press: whoever opens a chat with a week's films would fetch them all, and some at
 * once fill the memory of a phone. A video note of a minute has 20 MB.
 */
export const MOST_UNASKED_BYTES = 25 * 1024 * 1024

export class LargeFile extends Error {
  readonly bytes: number
  constructor(bytes: number) {
    super('Файл большой, загрузится по нажатию')
    this.bytes = bytes
  }
}

/** Ends a fetch whose file turns out larger. The desktop shell tells the size only at the end. */
export async function fetchWithin<T>(
  most: number | undefined,
  onProgress: FetchProgress | undefined,
  run: (report: FetchProgress) => Promise<T>,
): Promise<T> {
  let tooLarge: LargeFile | undefined
  const report: FetchProgress = (received, total) => {
    if (most !== undefined && total !== null && received < total && total > most)
      throw (tooLarge = new LargeFile(total))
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

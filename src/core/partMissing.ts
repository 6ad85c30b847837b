import { log } from '@/core/log/logger'

/** What the user reads when a part of the program didn't come. */
export const PARTLY_LOADED = 'Программа загрузилась не вся. Проверьте связь и перезапустите её.'

/**
 * The connection was gone, or a newer version has taken the file's place on the server. Only a new start surely helps.
 */
export class PartMissing extends Error {
  constructor(cause: unknown) {
    super(PARTLY_LOADED, { cause })
  }
}

/** Passes on what an `import()` brings. When that fails, the error has words for the user. */
export async function loadPart<T>(part: Promise<T>): Promise<T> {
  try {
    return await part
  } catch (cause) {
    if (cause instanceof PartMissing) throw cause // it holds another part, which said so already
    log.error('app', 'a part of the program did not load', cause)
    throw new PartMissing(cause)
  }
}

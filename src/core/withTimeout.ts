/** Nobody answered in time. */
export class TookTooLong extends Error {
  override name = 'TimeoutError'
}

export interface PendingCheck {
  ms: number
  code: string
  /** Whether what had to happen by then is still missing. */
  pending: () => boolean
}

/**
 * Rejects with `TookTooLong`, which has the code as its message, when the operation takes too long, or when the check finds its step missing.
 * The operation itself runs on; its caller ignores what comes late.
 */
export async function withTimeout<T>(
  operation: Promise<T>,
  ms: number,
  code: string,
  check?: PendingCheck,
): Promise<T> {
  const timers: ReturnType<typeof setTimeout>[] = []
  const expired = new Promise<never>((_resolve, reject) => {
    timers.push(setTimeout(() => reject(new TookTooLong(code)), ms))
    if (check) timers.push(setTimeout(() => check.pending() && reject(new TookTooLong(check.code)), check.ms))
  })
  try {
    return await Promise.race([operation, expired])
  } finally {
    timers.forEach(clearTimeout)
  }
}

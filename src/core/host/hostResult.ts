import { errorText } from '@/core/errorText'

export type FailureReason = 'failed' | 'not-allowed' | 'unsupported' | 'permission-denied'

/** What every operation of the host answers instead of raising. */
export type HostResult<T = void> = { ok: true; value: T } | { ok: false; reason: FailureReason; message?: string }

export const okResult = <T>(value: T): HostResult<T> => ({ ok: true, value })

export const failResult = (reason: FailureReason, message?: string): HostResult<never> => ({
  ok: false,
  reason,
  message,
})

/** The answer of an operation that may throw. */
export async function attempt<T>(
  act: () => T | Promise<T>,
  failure = (error: unknown) => failResult('failed', errorText(error)),
): Promise<HostResult<T>> {
  try {
    return okResult(await act())
  } catch (error) {
    return failure(error)
  }
}

import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { showFailure } from '@/core/notify/showFailure'

/** Of whatever the user started on the cabins' screens. */
export function reportTresicError(error: unknown): void {
  log.warn('room', errorText(error))
  showFailure(error)
}

import { errorText } from '@/core/errorText'
import { failureText } from '@/core/failureText'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'

/** Of whatever the user started on the cabins' screens. */
export function reportTresicError(error: unknown): void {
  log.warn('room', errorText(error))
  showToast(failureText(error))
}

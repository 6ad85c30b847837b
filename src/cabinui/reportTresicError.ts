import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'

/** Of whatever the user started on the cabins' screens. */
export function reportTresicError(error: unknown): void {
  const text = errorText(error)
  log.warn('room', text)
  showToast(text)
}

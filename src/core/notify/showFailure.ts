import { failureText } from '@/core/failureText'
import { showToast, type ToastOptions } from '@/core/notify/toast'
import { loadPart, PartMissing } from '@/core/partMissing'

/** For notices about a file that didn't come: browsers may remember that until the page loads anew. */
export const RESTART: ToastOptions = { action: { label: 'Перезапустить', onClick: () => location.reload() } }

/** Tells the user why something failed, and leaves him the way on where only a new start helps. */
export const showFailure = (error: unknown, text = failureText(error)): void =>
  showToast(text, error instanceof PartMissing ? RESTART : {})

/** The same as `loadPart`, for a press whose other failures are shown without that way on. */
export async function loadPartOnPress<T>(part: Promise<T>): Promise<T> {
  try {
    return await loadPart(part)
  } catch (error) {
    showFailure(error)
    throw error
  }
}

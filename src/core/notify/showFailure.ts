import { failureText } from '@/core/failureText'
import { showToast, type ToastOptions } from '@/core/notify/toast'
import { PartMissing } from '@/core/partMissing'

/** For notices about a file that didn't come: browsers may remember that until the page loads anew. */
export const RESTART: ToastOptions = { action: { label: 'Перезапустить', onClick: () => location.reload() } }

/** Tells the user why something failed, and leaves him the way on where only a new start helps. */
export const showFailure = (error: unknown, text = failureText(error)): void =>
  showToast(text, error instanceof PartMissing ? RESTART : {})

/** For a press that has words of its own for other failures, or a place where they stand. */
export function showMissingPart(error: unknown): void {
  if (error instanceof PartMissing) showFailure(error)
}

import { observableStore } from '@/core/observableStore'
import { onAccountChange } from './accountWatch'

export interface PromptRequest {
  title: string
  /** The text to start from. */
  initial?: string
  /** Where an earlier attempt at it stopped. */
  begun?: string
  placeholder?: string
  submitLabel?: string
  multiline?: boolean
  /** Gets the trimmed text, which is never empty. */
  onSubmit: (text: string) => void
  /** Gets a text that was changed and then left, as by a back step, which nobody meant as a "no". */
  onLeft?: (text: string) => void
  /** Gets the text at each change, and an empty one once the prompt has closed: a page that is thrown out never says so. */
  onText?: (text: string) => void
}

/** The text prompt that is open now, with a number of its own. */
export const usePromptDialog = observableStore<(PromptRequest & { serial: number }) | null>(() => null)

let serial = 0
let unwatch = () => {}

/** Asks for a text, in place of any prompt that is open. */
export function openPromptDialog(request: PromptRequest): void {
  unwatch()
  unwatch = onAccountChange(closePromptDialog)
  usePromptDialog.setState({ ...request, serial: ++serial }, true)
}

export function closePromptDialog(): void {
  unwatch()
  usePromptDialog.setState(null, true)
}

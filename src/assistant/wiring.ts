import { loadAssistant } from '@/assistant/Assistant'
import { afterStart } from '@/core/afterStart'

/** Plugs the assistant into the rest. */
export function wireAssistant(): void {
  afterStart.join(loadAssistant)
}

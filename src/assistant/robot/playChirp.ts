import type { AssistantSettings } from '@/core/settings/assistantSettings'

/** Whether a chirp started. */
export const playAssistantChirp = (_voice: AssistantSettings, _mode: 'preview' | 'hello' | 'reply'): Promise<boolean> =>
  Promise.resolve(false)

export function stopAssistantChirp(): void {}

import type { AssistantAction } from '@/assistant/commands/assistantIntent'

export interface SavedPhrase {
  id: string
  phrase: string
  action: AssistantAction
}

export const findPhrase = (_jid: string | null, _text: string): SavedPhrase | null => null

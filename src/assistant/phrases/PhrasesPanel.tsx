import type { AssistantAction } from '@/assistant/commands/assistantIntent'

interface PhrasesPanelProps {
  jid: string
  /** An action that the user teaches. */
  draft: { action: AssistantAction; label: string } | null
  isCurrent: () => boolean
  /** What the action is called now; null when it can't run. */
  labelFor: (action: AssistantAction) => string | null
  /** The form closed, or an edit began. */
  onDone: () => void
  /** With the list, not only the form. */
  manage?: boolean
}

export function PhrasesPanel(_props: PhrasesPanelProps) {
  return null
}

import { usePromptDialog } from '@/core/ask/prompt'
import { observableStore } from '@/core/observableStore'

const isAsked = () => usePromptDialog.getState() !== null

/** While the user is asked for a text, the assistant neither listens nor acts: the answer isn't meant for it. */
export const assistantListenBlock = observableStore(() => ({ blocked: isAsked() }))

usePromptDialog.subscribe(() => {
  const blocked = isAsked()
  if (blocked !== assistantListenBlock.getState().blocked) assistantListenBlock.setState({ blocked })
})

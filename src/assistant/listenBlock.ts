import { usePromptDialog } from '@/core/ask/prompt'
import { observableStore } from '@/core/observableStore'
import { useLockScreen } from '@/core/window/lockScreen'

const isBlocked = () => usePromptDialog.getState() !== null || useLockScreen.getState()

/**
 * While the user is asked for a text, the assistant neither listens nor acts: the answer isn't meant for it. Nor does
 * it over a phone's lock screen, where anybody may speak.
 */
export const assistantListenBlock = observableStore(() => ({ blocked: isBlocked() }))

function follow(): void {
  const blocked = isBlocked()
  if (blocked !== assistantListenBlock.getState().blocked) assistantListenBlock.setState({ blocked })
}

usePromptDialog.subscribe(follow)
useLockScreen.subscribe(follow)

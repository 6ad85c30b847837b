import { loadAssistant } from '@/assistant/Assistant'
import { AssistantLauncher } from '@/assistant/robot/AssistantLauncher'
import { afterStart } from '@/core/afterStart'
import { AssistantLauncher as launcherPlace } from '@/passport/ports'

/** Plugs the assistant into the rest. */
export function wireAssistant(): void {
  launcherPlace.connect(AssistantLauncher)
  afterStart.join(loadAssistant)
}

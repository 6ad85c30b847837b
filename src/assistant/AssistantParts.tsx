import { AssistantFrame } from '@/assistant/frame/AssistantFrame'
import { AssistantPanel } from '@/assistant/panel/AssistantPanel'

/** All that the first load leaves out. Once loaded, it stays. */
export const AssistantParts = () => (
  <>
    <AssistantPanel />
    <AssistantFrame />
  </>
)

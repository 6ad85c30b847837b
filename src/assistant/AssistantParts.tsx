import { useAssistantAccount } from '@/assistant/account'
import { AssistantFrame } from '@/assistant/frame/AssistantFrame'
import { AssistantPanel } from '@/assistant/panel/AssistantPanel'

/** All that the first load leaves out. Once loaded, it stays. */
export function AssistantParts() {
  const account = useAssistantAccount()
  return (
    <>
      <AssistantPanel />
      {/* Anew for each account: a guest's frame is there before the calls and cabins that it follows. */}
      <AssistantFrame key={`frame of ${account}`} />
    </>
  )
}

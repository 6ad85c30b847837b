import { type ComponentType, useEffect } from 'react'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { useGuestMode } from '@/core/account/guestMode'
import { log } from '@/core/log/logger'
import { RESTART } from '@/core/notify/showFailure'
import { showToast } from '@/core/notify/toast'
import { observableStore } from '@/core/observableStore'

const assistantParts = observableStore((): { Parts?: ComponentType } => ({}))

/** Brings the panel and the frame: once the chats stand, or as soon as somebody reaches for the launcher. */
export async function loadAssistant(): Promise<void> {
  const { AssistantParts: Parts } = await import('@/assistant/AssistantParts')
  assistantParts.setState({ Parts })
}

/** The assistant's place on the page. */
export function Assistant() {
  const { Parts } = assistantParts()
  const open = assistantPanelStore((panel) => panel.open)
  const guest = useGuestMode()
  const wanted = !Parts && (open || guest)
  useEffect(() => {
    if (!wanted) return
    loadAssistant().catch((error: unknown) => {
      log.warn('tre', 'the assistant did not load', error)
      if (!assistantPanelStore.getState().open) return
      assistantPanelStore.getState().hide()
      showToast('ТРЕ не загрузился. Проверьте интернет и попробуйте снова.', RESTART)
    })
  }, [wanted])
  return Parts && <Parts />
}

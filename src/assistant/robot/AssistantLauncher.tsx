import { assistantListenBlock } from '@/assistant/listenBlock'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { AssistantRobot } from '@/assistant/robot/AssistantRobot'
import { playAssistantChirp, stopAssistantChirp } from '@/assistant/robot/playChirp'
import { useSettings } from '@/core/settings/settingsStore'

/** Opens the assistant's panel and closes it again. */
export function AssistantLauncher({ variant }: { variant: 'chrome' | 'hero' }) {
  const { blocked } = assistantListenBlock()
  const open = assistantPanelStore((panel) => panel.open)
  const speaking = assistantPanelStore((panel) => panel.speaking)
  const press = () => {
    const panel = assistantPanelStore.getState()
    if (panel.open) {
      stopAssistantChirp()
      panel.hide()
    } else {
      panel.show()
      void playAssistantChirp(useSettings.getState().tre, 'hello')
    }
  }
  const inTitleBar = variant === 'chrome'
  return (
    <button
      type="button"
      className={`assistant-launcher ${variant} ${inTitleBar ? 'ui-icon-button' : 'ui-button ui-button-quiet'}`}
      aria-label="ТРЕ – помощник, вид и звук"
      title="ТРЕ · помощь, вид, звук"
      aria-expanded={open}
      disabled={blocked}
      onClick={press}
    >
      <AssistantRobot speaking={speaking} compact={inTitleBar} />
      {!inTitleBar && 'ТРЕ'}
    </button>
  )
}

import { loadAssistant } from '@/assistant/Assistant'
import { assistantListenBlock } from '@/assistant/listenBlock'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { AssistantRobot } from '@/assistant/robot/AssistantRobot'
import { useSettings } from '@/core/settings/settingsStore'

/** The first load has no room for a voice. Without it he says nothing. */
async function chirp(hello: boolean): Promise<void> {
  try {
    const { playAssistantChirp, stopAssistantChirp } = await import('@/assistant/robot/playChirp')
    if (hello) await playAssistantChirp(useSettings.getState().tre, 'hello')
    else stopAssistantChirp()
  } catch {
    // the connection is gone
  }
}

/** Opens the assistant's panel and closes it again. */
export function AssistantLauncher({ variant }: { variant: 'chrome' | 'hero' }) {
  const { blocked } = assistantListenBlock()
  const open = assistantPanelStore((panel) => panel.open)
  const speaking = assistantPanelStore((panel) => panel.speaking)
  const press = () => {
    const panel = assistantPanelStore.getState()
    void chirp(!panel.open)
    if (panel.open) panel.hide()
    else panel.show()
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
      onPointerEnter={() => void loadAssistant().catch(() => {})} // a press tries again, and says so when it fails
      onClick={press}
    >
      <AssistantRobot speaking={speaking} compact={inTitleBar} />
      {!inTitleBar && 'ТРЕ'}
    </button>
  )
}

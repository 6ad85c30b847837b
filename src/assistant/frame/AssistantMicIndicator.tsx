import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { isVoiceActive, stopVoice, voiceStateStore } from '@/assistant/voice/voiceState'
import { Button } from '@/look/controls/Button'

/** While the panel is closed, nothing else shows that the microphone is open. */
export function AssistantMicIndicator() {
  const active = voiceStateStore(isVoiceActive)
  const open = assistantPanelStore((panel) => panel.open)
  return (
    active &&
    !open && (
      <Button
        small
        icon="mic"
        className="assistant-mic"
        aria-label="Остановить микрофон ТРЕ"
        onClick={() => stopVoice()}
      >
        Микрофон ТРЕ
      </Button>
    )
  )
}

import { useEffect, useSyncExternalStore } from 'react'
import { AssistantMicIndicator } from '@/assistant/frame/AssistantMicIndicator'
import { useDesktopCompanion } from '@/assistant/frame/useDesktopCompanion'
import { watchListening } from '@/assistant/frame/watchListening'
import { assistantListenBlock } from '@/assistant/listenBlock'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { DueTimerHost } from '@/assistant/timers/DueTimerHost'
import { FocusBreakNotice } from '@/assistant/timers/FocusBreakNotice'
import { isVoiceBusy, onVoiceBusyChange } from '@/assistant/voice/listening'
import { CallPipDock } from '@/callui/bar/CallPipDock'
import { AlwaysWithinReach } from '@/look/overlay/AlwaysWithinReach'
import './frame.css'

/** Keeps the assistant in step with the rest of the program, and shows its notices. */
export function AssistantFrame() {
  const blocked = assistantListenBlock((block) => block.blocked)
  const busy = useSyncExternalStore(onVoiceBusyChange, isVoiceBusy) || blocked
  const panelOpen = assistantPanelStore((panel) => panel.open)
  useEffect(watchListening, [])
  useDesktopCompanion(busy)
  return (
    <AlwaysWithinReach>
      <div className="assistant-notices" data-beside-panel={panelOpen || undefined}>
        {panelOpen && <CallPipDock first />}
        <FocusBreakNotice busy={busy} />
        <DueTimerHost blocked={blocked} />
        <AssistantMicIndicator />
      </div>
    </AlwaysWithinReach>
  )
}

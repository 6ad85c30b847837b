import { useEffect, useId, useState } from 'react'
import { assistantListenBlock } from '@/assistant/listenBlock'
import { AskTab } from '@/assistant/panel/AskTab'
import { conversation } from '@/assistant/panel/conversation'
import { followPanel } from '@/assistant/panel/followPanel'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { type MotionPreview, SettingsTab } from '@/assistant/panel/SettingsTab'
import { AssistantRobot } from '@/assistant/robot/AssistantRobot'
import { stopAssistantChirp } from '@/assistant/robot/playChirp'
import { focusTimerStore } from '@/assistant/timers/focusTimer'
import { useMobileShell } from '@/core/platform/useMobileShell'
import { usePageVisible } from '@/core/window/usePageVisible'
import { IconButton } from '@/look/controls/IconButton'
import { Tabs } from '@/look/controls/Tabs'
import { Overlay } from '@/look/overlay/Overlay'
import './panel.css'

const assistantPanelTabs = [
  { id: 'ask', label: 'Спросить' },
  { id: 'settings', label: 'Настройки' },
] as const

/** The one place where the user talks to the assistant. It lies beside the rest, which stays usable. */
export function AssistantPanel() {
  const open = assistantPanelStore((panel) => panel.open)
  const blocked = assistantListenBlock((block) => block.blocked)
  useEffect(followPanel, [])
  return open && !blocked && <OpenPanel />
}

function close(): void {
  stopAssistantChirp()
  assistantPanelStore.getState().hide()
}

function OpenPanel() {
  const titleId = useId()
  const mobile = useMobileShell()
  const tab = assistantPanelStore((panel) => panel.tab)
  const setTab = assistantPanelStore((panel) => panel.setTab)
  const [preview, setPreview] = useState<MotionPreview>()
  // A keyboard would cover half of a phone's panel before anybody wants to type.
  const firstFocus = (overlay: HTMLElement) =>
    (mobile ? null : overlay.querySelector<HTMLElement>('.assistant-question input')) ??
    overlay.querySelector<HTMLElement>('.assistant-panel')
  return (
    <Overlay onDismiss={close} keeps={() => true} firstFocus={firstFocus}>
      <section className="assistant-panel" role="dialog" aria-labelledby={titleId} tabIndex={-1}>
        <header className="assistant-head">
          <HeaderRobot preview={tab === 'settings' ? preview : undefined} />
          <h2 id={titleId}>ТРЕ</h2>
          <IconButton icon="close" label="Закрыть ТРЕ" onClick={close} />
        </header>
        <Tabs label="Панель ТРЕ" tabs={assistantPanelTabs} value={tab} onChange={setTab}>
          {tab === 'ask' ? <AskTab /> : <SettingsTab preview={preview} onPreview={setPreview} />}
        </Tabs>
      </section>
    </Overlay>
  )
}

function HeaderRobot({ preview }: { preview?: MotionPreview }) {
  const speaking = assistantPanelStore((panel) => panel.speaking)
  const said = conversation(({ pose }) => pose)
  const focused = focusTimerStore(({ timer }) => timer.kind === 'running')
  const visible = usePageVisible()
  useEffect(() => {
    if (!visible) stopAssistantChirp()
  }, [visible])
  const pose = preview?.pose ?? (said === 'idle' && focused ? 'sleep' : said)
  return <AssistantRobot pose={pose} motionKey={preview?.count} speaking={speaking} paused={!visible} />
}

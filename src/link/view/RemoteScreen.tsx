import { useEffect, useState } from 'react'
import { isMobileShell } from '@/core/platform/detect'
import { useDeskState } from '@/link/desk/deskState'
import { useLinkSession } from '@/link/session/sessionState'
import { ChatDrawer } from '@/link/view/ChatDrawer'
import { createKeyboard } from '@/link/view/chords'
import { readLinkControlMode } from '@/link/view/controlMode'
import { Dock, type Drawer } from '@/link/view/Dock'
import { KeyboardDrawer } from '@/link/view/KeyboardDrawer'
import type { SideServices } from '@/link/view/SessionView'
import { SettingsDrawer } from '@/link/view/SettingsDrawer'
import { Stage } from '@/link/view/Stage'
import { StagePills } from '@/link/view/StagePills'
import { StageView } from '@/link/view/stageView'
import { IconButton } from '@/look/controls/IconButton'

/** The other computer's picture with everything that one needs to work on it. */
export function RemoteScreen({ draft, onDraft, onPickFiles }: SideServices) {
  const [view] = useState(() => new StageView(readLinkControlMode(isMobileShell())))
  const [keyboard] = useState(createKeyboard)
  const [drawer, setDrawer] = useState<Drawer | null>(null)
  const [isDocked, setDocked] = useState(true)
  const [seenLines, setSeenLines] = useState(0)
  const chatCount = useDeskState((desk) => desk.chatCount)
  const canControl = useDeskState((desk) => desk.peerArmed)
  const isLost = useLinkSession((session) => session.lost)

  useEffect(() => {
    if (canControl) return
    view.forgetPressed()
    keyboard.forgetLatched()
  }, [canControl, view, keyboard])
  useEffect(() => {
    if (!isLost) return
    view.letGo()
    keyboard.releaseLatched()
  }, [isLost, view, keyboard])

  const show = (next: Drawer | null) => {
    if (drawer === 'chat') setSeenLines(chatCount)
    setDrawer(next)
    if (!next) view.focus()
  }
  const close = () => show(null)
  return (
    <>
      <div className="link-screen">
        <Stage view={view} isTyping={drawer === 'keyboard'} />
        <StagePills view={view} />
        {!isDocked && (
          <IconButton
            icon="more-radial"
            label="Панель"
            floating
            className="link-undock"
            onClick={() => setDocked(true)}
          />
        )}
      </div>
      {drawer === 'keyboard' && <KeyboardDrawer keyboard={keyboard} onClose={close} />}
      {drawer === 'chat' && <ChatDrawer draft={draft} onDraft={onDraft} onClose={close} />}
      {drawer === 'settings' && (
        <SettingsDrawer
          view={view}
          onPickFiles={onPickFiles}
          onClose={close}
          onHideDock={() => {
            close()
            setDocked(false)
          }}
        />
      )}
      {isDocked && (
        <Dock
          view={view}
          drawer={drawer}
          unread={drawer === 'chat' ? 0 : chatCount - seenLines}
          onToggle={(pressed) => show(pressed === drawer ? null : pressed)}
        />
      )}
    </>
  )
}

import { useEffect, useState } from 'react'
import { AssistantLauncher } from '@/assistant/robot/AssistantLauncher'
import { useGuestMode } from '@/core/account/guestMode'
import { useChatScreen } from '@/chat/chatScreenStore'
import { announce } from '@/core/appBus'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import { useMobileShell } from '@/core/platform/useMobileShell'
import { useSession } from '@/core/session/sessionStore'
import { STAYS_USABLE } from '@/look/overlay/overlayStack'
import { isChatListHidden, useShell } from '@/shell/main/shellStore'
import { setNavigationSlot } from '@/shell/titlebar/navigationSlot'
import { SpaceLabel } from '@/shell/titlebar/SpaceLabel'
import './titlebar.css'

/** Whether there are sections to go to: with an account, and for guests. */
function useIsInside(): boolean {
  const signedIn = useSession((session) => session.jid !== null)
  return useGuestMode() || signedIn
}

/** The bar along the top: the window's own on the desktop, an application bar on a wide web page. */
export function WindowChrome() {
  const platform = detectPlatform()
  const inside = useIsInside()
  const mobile = useMobileShell()
  if (platform === 'desktop')
    return (
      <>
        <TitleBar label="Окно" />
        <WindowButtons />
      </>
    )
  return !mobile && inside && <TitleBar browser label="Панель приложения" />
}

function TitleBar({ label, browser }: { label: string; browser?: boolean }) {
  const inside = useIsInside()
  const railHidden = useShell((shell) => shell.railHidden)
  return (
    <header className={`window-bar${browser ? ' browser' : ''}`} aria-label={label}>
      <SpaceLabel />
      <div id="desktop-navigation-slot" ref={setNavigationSlot} hidden={railHidden} />
      <div className="window-gap" />
      <AssistantLauncher variant="chrome" />
      {inside && <LayoutToggles railHidden={railHidden} />}
    </header>
  )
}

function LayoutToggles({ railHidden }: { railHidden: boolean }) {
  const listAuto = useChatScreen((screen) => screen.listAuto)
  const chatsHidden = useShell(isChatListHidden) || listAuto
  const hasChats = useSession((session) => session.jid !== null)
  return (
    <>
      <LayoutToggle
        part="rail"
        hidden={railHidden}
        label={railHidden ? 'Показать разделы' : 'Скрыть разделы'}
        line="M1 4.5h10"
      />
      {hasChats && (
        <LayoutToggle
          part="chats"
          hidden={chatsHidden}
          label={chatsHidden ? 'Показать список чатов' : 'Скрыть список чатов'}
          line="M6 1v10"
        />
      )}
    </>
  )
}

interface LayoutToggleProps {
  part: 'rail' | 'chats'
  hidden: boolean
  label: string
  /** The part of the window's outline that it stands for. */
  line: string
}

const LayoutToggle = ({ part, hidden, label, line }: LayoutToggleProps) => (
  <button
    type="button"
    className="window-button layout-toggle"
    data-part={part}
    title={label}
    aria-label={label}
    aria-pressed={hidden}
    onClick={() => announce(`tremzor-toggle-${part}`)}
  >
    <Glyph d={`M1 1h10v10H1z${line}`} />
  </button>
)

const Glyph = ({ d }: { d: string }) => (
  <svg width="12" height="12" viewBox="0 0 12 12" fill="none" stroke="currentColor" aria-hidden>
    <path d={d} />
  </svg>
)

function WindowButtons() {
  const maximized = useMaximized()
  const button = (label: string, glyph: string, press: () => unknown, name = '') => (
    <button
      type="button"
      className={`window-button ${name}`.trimEnd()}
      title={label}
      aria-label={label}
      onClick={() => void press()}
    >
      <Glyph d={glyph} />
    </button>
  )
  const bridge = platformBridge()
  return (
    // Beside the bar: what covers the page covers that, too. Like the system's own, they leave the focus where it is.
    <div className="window-buttons" {...{ [STAYS_USABLE]: '' }} onMouseDown={(event) => event.preventDefault()}>
      {button('В трей', 'M1 6.5h10', () => bridge?.windowMinimize?.())}
      {maximized
        ? button('Окно', 'M1.5 3.5h7v7h-7zM3.5 3.5v-2h7v7h-2', () => bridge?.windowToggleMaximize?.())
        : button('На весь экран', 'M1.5 1.5h9v9h-9z', () => bridge?.windowToggleMaximize?.())}
      {button('В трей', 'M1.5 1.5l9 9M10.5 1.5l-9 9', () => bridge?.windowClose?.(), 'window-close')}
    </div>
  )
}

function useMaximized(): boolean {
  const [maximized, setMaximized] = useState(false)
  useEffect(() => {
    const bridge = platformBridge()
    const stop = bridge?.onWindowMaximized?.((now) => setMaximized(Boolean(now)))
    void Promise.resolve(bridge?.windowIsMaximized?.()).then((now) => {
      if (typeof now === 'boolean') setMaximized(now)
    })
    return stop
  }, [])
  return maximized
}

import type { ReactNode } from 'react'
import { serviceTitles } from '@/core/serviceTitles'
import { EmblemIcon } from '@/look/icons/Icon'
import { useConnectionStatus } from '@/settings/status/statusStore'
import { statusTitle } from '@/settings/status/statusTexts'
import type { Tab } from '@/shell/main/screens'
import { ChatsIcon, chatsLabel } from '@/shell/navigation/ChatsIcon'
import { OpenCabinBar } from '@/shell/navigation/OpenCabinBar'
import { LiquidPassportIcon } from '@/shell/navigation/LiquidPassportIcon'
import { StatusAnnouncement } from '@/shell/navigation/StatusAnnouncement'
import { useVersionLabel } from '@/shell/navigation/useVersionLabel'
import './navigation.css'

interface MobileBottomBarProps {
  /** The lit tab. */
  on: Tab
  unread: number
  onOpen: (tab: Tab) => void
}

interface TabButtonProps {
  /** Under the icon. */
  name: string
  /** Read aloud in place of the name, with what the icon shows. */
  label?: string
  lit: boolean
  hint?: string
  description?: string
  onClick: () => void
  children: ReactNode
}

const TabButton = ({ name, label = name, lit, hint = label, description, onClick, children }: TabButtonProps) => (
  <button
    type="button"
    className="bottom-bar-tab"
    aria-label={label}
    aria-description={description}
    aria-current={lit ? 'page' : undefined}
    title={hint}
    onClick={onClick}
  >
    <span className="bottom-bar-icon">{children}</span>
    {name}
  </button>
)

/** The four parts of the program, within reach of the thumb. */
export function MobileBottomBar({ on, unread, onOpen }: MobileBottomBarProps) {
  const status = useConnectionStatus()
  const version = useVersionLabel()
  const passport = status.state === 'ok' ? 'Паспорт' : `Паспорт. ${statusTitle(status)}`
  const tab = (id: Tab) => ({ lit: on === id, onClick: () => onOpen(id) })
  return (
    <nav className="bottom-bar" aria-label="Разделы">
      <OpenCabinBar onPhone />
      <TabButton
        {...tab('passport')}
        name="Паспорт"
        label={passport}
        hint={[passport, version].filter(Boolean).join(' · ')}
        description={version}
      >
        <LiquidPassportIcon status={status} />
      </TabButton>
      <TabButton {...tab('services')} name="Сервисы">
        <EmblemIcon name="services" size={25} />
      </TabButton>
      <TabButton {...tab('rooms')} name={serviceTitles.shuttle.title}>
        <EmblemIcon name="room" size={26} />
      </TabButton>
      <TabButton {...tab('chats')} name="Чаты" label={chatsLabel(unread)}>
        <ChatsIcon unread={unread} size={29} />
      </TabButton>
      <StatusAnnouncement status={status} />
    </nav>
  )
}

import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { isCompactDesktopWindow } from '@/core/platform/detect'
import { onResize } from '@/core/platform/useMobileShell'
import { serviceTitles } from '@/core/serviceTitles'
import { EmblemIcon, Icon } from '@/look/icons/Icon'
import { ContextMenu } from '@/look/menu/ContextMenu'
import type { ScreenId } from '@/core/screens'
import { useConnectionStatus } from '@/settings/status/statusStore'
import { statusTitle } from '@/settings/status/statusTexts'
import { ChatsIcon, chatsLabel } from '@/shell/navigation/ChatsIcon'
import { OpenCabinBar } from '@/shell/navigation/OpenCabinBar'
import { LiquidPassportIcon } from '@/shell/navigation/LiquidPassportIcon'
import { StatusAnnouncement } from '@/shell/navigation/StatusAnnouncement'
import { useVersionLabel } from '@/shell/navigation/useVersionLabel'
import { RAIL_SERVICES, servicesCatalog } from '@/shell/services/catalog'
import { useNavigationSlot } from '@/shell/titlebar/navigationSlot'
import './navigation.css'

interface DesktopRailProps {
  screen: ScreenId
  unread: number
  onOpen: (screen: ScreenId) => void
}

/** The rail, in its place in the window's title bar. */
export function DesktopNavigationPortal(props: DesktopRailProps) {
  const slot = useNavigationSlot()
  return slot && createPortal(<DesktopRail {...props} />, slot)
}

function DesktopRail({ screen, unread, onOpen }: DesktopRailProps) {
  const status = useConnectionStatus()
  const title = statusTitle(status)
  const version = useVersionLabel()
  const passportHint = [`${title}. Паспорт`, version].filter(Boolean).join(' · ')
  const button = (id: ScreenId, label: string, title = label) => ({
    type: 'button' as const,
    className: 'rail-button',
    title,
    'aria-label': label,
    'aria-current': screen === id ? ('page' as const) : undefined,
    onClick: () => onOpen(id),
  })
  return (
    <nav className="rail" aria-label="Разделы">
      <button {...button('passport', `${title}, паспорт`, passportHint)} aria-description={version}>
        <LiquidPassportIcon status={status} />
      </button>
      <button {...button('chats', chatsLabel(unread))}>
        <ChatsIcon unread={unread} size={23} />
      </button>
      <button {...button('rooms', serviceTitles.shuttle.title)}>
        <EmblemIcon name="room" size={23} />
      </button>
      {RAIL_SERVICES.map((id) => {
        const { icon, iconSize } = servicesCatalog[id]
        return (
          <button key={id} {...button(id, serviceTitles[id].title)} className="rail-button rail-service">
            <Icon name={icon} size={iconSize} />
          </button>
        )
      })}
      <MoreServices lit={RAIL_SERVICES.some((id) => id === screen)} onOpen={onOpen} />
      <OpenCabinBar />
      <StatusAnnouncement status={status} />
    </nav>
  )
}

/** The services of a window that has no room for their buttons. */
function MoreServices({ lit, onOpen }: { lit: boolean; onOpen: DesktopRailProps['onOpen'] }) {
  const [anchor, setAnchor] = useState<Element | null>(null)
  const open = anchor !== null
  const at = anchor?.getBoundingClientRect()
  useEffect(() => {
    if (!open) return undefined
    return onResize(() => {
      if (!isCompactDesktopWindow()) setAnchor(null)
    })
  }, [open])
  return (
    <>
      <button
        type="button"
        className="rail-button rail-more"
        title="Другие разделы"
        aria-label="Другие разделы"
        aria-haspopup="menu"
        aria-expanded={open}
        aria-current={lit ? 'page' : undefined}
        onClick={({ currentTarget }) => setAnchor(open ? null : currentTarget)}
      >
        <Icon name="more" size={19} />
      </button>
      {at && (
        <ContextMenu
          x={at.left}
          y={at.bottom + 4}
          opener={anchor}
          items={RAIL_SERVICES.map((id) => ({
            id,
            label: serviceTitles[id].title,
            icon: servicesCatalog[id].icon,
            onClick: () => onOpen(id),
          }))}
          onClose={() => setAnchor(null)}
        />
      )}
    </>
  )
}

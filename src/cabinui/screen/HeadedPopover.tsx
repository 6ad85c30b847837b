import type { ReactNode, RefObject } from 'react'
import { IconButton } from '@/look/controls/IconButton'
import { Popover } from '@/look/controls/Popover'
import { Icon, type IconName } from '@/look/icons/Icon'

interface HeadedPopoverProps {
  icon: IconName
  title: string
  closeLabel: string
  anchor: RefObject<HTMLElement | null>
  onClose: () => void
  wide?: boolean
  children: ReactNode
}

/** A panel at a button of the cabin that says what it is, and has a cross. */
export const HeadedPopover = ({ icon, title, closeLabel, anchor, onClose, wide, children }: HeadedPopoverProps) => (
  <Popover anchor={anchor} label={title} onClose={onClose} wide={wide}>
    <header className="cabin-panel-head">
      <Icon name={icon} />
      <h3>{title}</h3>
      <IconButton icon="close" label={closeLabel} onClick={onClose} />
    </header>
    {children}
  </Popover>
)

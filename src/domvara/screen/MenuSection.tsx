import { type ReactNode, useState } from 'react'
import { Icon, type IconName } from '@/look/icons/Icon'
import { bringIntoView } from '@/look/controls/bringIntoView'

/** Which section of a menu is open: one at most. */
export function useSections<Id extends string>() {
  const [open, setOpen] = useState<Id | null>(null)
  return (id: Id) => ({ open: open === id, onToggle: () => setOpen(open === id ? null : id) })
}

interface MenuItemProps {
  icon: IconName
  danger?: boolean
  onClick: () => void
  children: ReactNode
}

export const MenuItem = ({ icon, danger, onClick, children }: MenuItemProps) => (
  <button type="button" className={`ui-menu-item${danger ? ' ui-menu-danger' : ''}`} onClick={onClick}>
    <Icon name={icon} size={18} />
    {children}
  </button>
)

interface MenuSectionProps {
  icon: IconName
  title: string
  arrow?: string
  open: boolean
  onToggle: () => void
  children: ReactNode
}

/** An item that unfolds what belongs to it. */
export const MenuSection = ({ icon, title, open, arrow = open ? '▴' : '▾', onToggle, children }: MenuSectionProps) => (
  <>
    <button type="button" className="ui-menu-item" aria-expanded={open} onClick={onToggle}>
      <Icon name={icon} size={18} />
      <span className="household-grow">{title}</span>
      <span className="household-arrow" aria-hidden="true">
        {arrow}
      </span>
    </button>
    {open && (
      <div ref={bringIntoView} className="household-section">
        {children}
      </div>
    )}
  </>
)

import type { ReactNode } from 'react'
import { Icon, type IconName } from '../icons/Icon'

interface DisclosureProps {
  icon?: IconName
  title: ReactNode
  /** From the start; the user can close it. */
  open?: boolean
  onToggle?: (open: boolean) => void
  children: ReactNode
}

/** What few people need: one line until somebody opens it. */
export const Disclosure = ({ icon, title, open, onToggle, children }: DisclosureProps) => (
  <details className="ui-disclosure" open={open} onToggle={(event) => onToggle?.(event.currentTarget.open)}>
    <summary>
      {icon && <Icon name={icon} size={18} />}
      <span>{title}</span>
    </summary>
    <div>{children}</div>
  </details>
)

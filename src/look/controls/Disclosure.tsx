import type { ReactNode } from 'react'
import { Icon, type IconName } from '../icons/Icon'

interface DisclosureProps {
  icon?: IconName
  title: ReactNode
  /** What is in it, below the title. */
  hint?: string
  /** From the start; the user can close it. */
  open?: boolean
  onToggle?: (open: boolean) => void
  children: ReactNode
}

/** What few people need: one line until somebody opens it. */
export const Disclosure = ({ icon, title, hint, open, onToggle, children }: DisclosureProps) => (
  <details className="ui-disclosure" open={open} onToggle={(event) => onToggle?.(event.currentTarget.open)}>
    <summary>
      {icon && <Icon name={icon} size={18} />}
      <span>
        {title}
        {hint && <small>{hint}</small>}
      </span>
    </summary>
    <div>{children}</div>
  </details>
)

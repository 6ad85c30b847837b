import type { ReactNode } from 'react'
import { Icon, type IconName } from '../icons/Icon'

interface DisclosureProps {
  icon?: IconName
  title: ReactNode
  children: ReactNode
}

/** What few people need: one line until somebody opens it. */
export const Disclosure = ({ icon, title, children }: DisclosureProps) => (
  <details className="ui-disclosure">
    <summary>
      {icon && <Icon name={icon} size={18} />}
      <span>{title}</span>
    </summary>
    <div>{children}</div>
  </details>
)

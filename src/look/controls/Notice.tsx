import type { ReactNode } from 'react'
import { Icon, type IconName } from '../icons/Icon'

type Tone = 'info' | 'ok' | 'warn' | 'error'

const ICONS: Record<Tone, IconName | undefined> = { info: undefined, ok: 'check', warn: 'warning', error: 'warning' }

type NoticeProps = {
  tone?: Tone
  icon?: IconName
  title?: string
  /** Accessible name, where the title doesn't say it. */
  label?: string
  /** Buttons under the text. */
  action?: ReactNode
  children?: ReactNode
}

/** Something to know that stays on the page. An error interrupts a screen reader, the others wait. */
export function Notice({ tone = 'info', icon = ICONS[tone], title, label, action, children }: NoticeProps) {
  return (
    <div className={`ui-notice ui-notice-${tone}`} role={tone === 'error' ? 'alert' : 'status'} aria-label={label}>
      {icon && <Icon name={icon} />}
      <div className="ui-notice-body">
        {title && <strong>{title}</strong>}
        {children && <div>{children}</div>}
        {action && <div className="ui-notice-action">{action}</div>}
      </div>
    </div>
  )
}

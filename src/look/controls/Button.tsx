import type { ComponentProps, ReactNode } from 'react'
import { Icon, type IconName } from '../icons/Icon'
import { Spinner } from './Spinner'

type ButtonProps = ComponentProps<'button'> & {
  /** At most one filled button in a view: what most people came for. */
  kind?: 'filled' | 'quiet' | 'plain' | 'danger'
  icon?: IconName
  /** Its action is running: shows that and takes no second press. */
  busy?: boolean
  wide?: boolean
  children: ReactNode
}

export function Button({ kind = 'quiet', icon, busy = false, wide, className = '', children, ...rest }: ButtonProps) {
  return (
    <button
      type="button"
      {...rest}
      className={`ui-button ui-button-${kind}${wide ? ' ui-button-wide' : ''} ${className}`.trimEnd()}
      disabled={rest.disabled || busy}
      aria-busy={busy || undefined}
    >
      {busy ? <Spinner /> : icon && <Icon name={icon} size={18} />}
      {children}
    </button>
  )
}

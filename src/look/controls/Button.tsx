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
  /** Below a text, or several in a narrow card. */
  small?: boolean
  children: ReactNode
}

export function Button(props: ButtonProps) {
  const { kind = 'quiet', icon, busy = false, wide, small, className = '', children, ...rest } = props
  const form = `${wide ? ' ui-button-wide' : ''}${small ? ' ui-button-small' : ''}`
  return (
    <button
      type="button"
      {...rest}
      className={`ui-button ui-button-${kind}${form} ${className}`.trimEnd()}
      disabled={rest.disabled || busy}
      aria-busy={busy || undefined}
    >
      {busy ? <Spinner /> : icon && <Icon name={icon} size={small ? 16 : 18} />}
      {children}
    </button>
  )
}

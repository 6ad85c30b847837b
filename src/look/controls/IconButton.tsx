import type { ComponentProps } from 'react'
import { Icon, type IconName } from '../icons/Icon'

type IconButtonProps = Omit<ComponentProps<'button'>, 'aria-label'> & {
  icon: IconName
  /** What it does: read aloud, and shown when the pointer rests on it. */
  label: string
  size?: number
  danger?: boolean
  /** Of a switch that is on as a rule: only being off is worth a mark. */
  off?: boolean
  /** Stands over what moves below it. */
  floating?: boolean
}

/** A button without a text. `children` lie over the icon, for a badge. */
export function IconButton({
  icon,
  label,
  size = 20,
  danger,
  off,
  floating,
  className = '',
  children,
  ...rest
}: IconButtonProps) {
  const form = `${danger ? ' ui-icon-button-danger' : ''}${floating ? ' ui-icon-button-floating' : ''}${off === undefined ? '' : off ? ' ui-icon-button-off' : ' ui-icon-button-on'}`
  return (
    <button
      type="button"
      title={label}
      {...rest}
      aria-label={label}
      className={`ui-icon-button${form} ${className}`.trimEnd()}
    >
      <Icon name={icon} size={size} />
      {children}
    </button>
  )
}

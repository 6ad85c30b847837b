import type { ComponentProps } from 'react'
import { Icon, type IconName } from '../icons/Icon'

type IconButtonProps = Omit<ComponentProps<'button'>, 'aria-label'> & {
  icon: IconName
  /** What it does: read aloud, and shown when the pointer rests on it. */
  label: string
  size?: number
  danger?: boolean
}

/** A button without a text. `children` lie over the icon, for a badge. */
export function IconButton({ icon, label, size = 20, danger, className = '', children, ...rest }: IconButtonProps) {
  return (
    <button
      type="button"
      title={label}
      {...rest}
      aria-label={label}
      className={`ui-icon-button${danger ? ' ui-icon-button-danger' : ''} ${className}`.trimEnd()}
    >
      <Icon name={icon} size={size} />
      {children}
    </button>
  )
}

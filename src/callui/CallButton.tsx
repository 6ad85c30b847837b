import type { ComponentProps } from 'react'
import { Icon, type IconName } from '@/look/icons/Icon'
import './callButton.css'

type CallButtonProps = Omit<ComponentProps<'button'>, 'aria-label' | 'aria-pressed'> & {
  icon: IconName
  /** Read aloud, and shown when the pointer rests on it. */
  label: string
  /** Takes a call, or ends it. */
  tone?: 'answer' | 'drop'
  /** What it stands for is switched off: it looks pressed and struck through. Its label says what a press does. */
  off?: boolean
  /** What it switches is on. */
  pressed?: boolean
  /** It still waits for the other side. */
  pending?: boolean
  small?: boolean
}

/** A round button of a call. `children` lie over the icon, for a badge. */
export function CallButton({
  icon,
  label,
  tone,
  off,
  pressed,
  pending,
  small,
  className = '',
  children,
  ...rest
}: CallButtonProps) {
  const forms = {
    [`call-button-${tone}`]: tone,
    'call-button-small': small,
    'call-button-off': off,
    'call-button-pending': pending,
  }
  const names = Object.entries(forms).flatMap(([name, on]) => (on ? [name] : []))
  return (
    <button
      type="button"
      title={label}
      {...rest}
      className={['call-button', ...names, className].join(' ').trimEnd()}
      aria-label={label}
      aria-pressed={pressed}
    >
      <Icon name={icon} size={small ? 18 : 22} />
      {children}
    </button>
  )
}

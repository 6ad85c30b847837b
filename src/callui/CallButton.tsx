import type { CSSProperties, MouseEvent } from 'react'
import { Icon, type IconName } from '@/look/icons/Icon'
import './callButton.css'

interface CallButtonProps {
  icon: IconName
  /** Read aloud, and shown when the pointer rests on it. */
  label: string
  onClick: (event: MouseEvent<HTMLButtonElement>) => void
  /** Takes a call, or ends it. */
  tone?: 'answer' | 'drop'
  /** What it stands for is switched off: pressed and struck through. */
  off?: boolean
  /** What it switches is on. */
  pressed?: boolean
  /** It still waits for the other side. */
  pending?: boolean
  disabled?: boolean
  small?: boolean
  className?: string
  style?: CSSProperties
}

/** A round button of a call. */
export function CallButton({
  icon,
  label,
  tone,
  off,
  pressed,
  pending,
  small,
  className = '',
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
      {...rest}
      className={['call-button', ...names, className].join(' ').trimEnd()}
      title={label}
      aria-label={label}
      aria-pressed={off ?? pressed}
    >
      <Icon name={icon} size={small ? 18 : 22} />
    </button>
  )
}

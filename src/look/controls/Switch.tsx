import type { ReactNode } from 'react'

type ToggleProps = {
  label: ReactNode
  checked: boolean
  disabled?: boolean
  onChange: (checked: boolean) => void
}

/** A setting that takes effect at once. */
export function Switch({ label, hint, checked, disabled, onChange }: ToggleProps & { hint?: ReactNode }) {
  return (
    <label className="ui-switch">
      <span className="ui-switch-text">
        <span className="ui-switch-label">{label}</span>
        {hint && <small>{hint}</small>}
      </span>
      <input
        type="checkbox"
        role="switch"
        checked={checked}
        disabled={disabled}
        onChange={(event) => onChange(event.target.checked)}
      />
    </label>
  )
}

/** A mark that counts only when a form is sent or a list is acted on. */
export function CheckBox({ label, checked, disabled, onChange }: ToggleProps) {
  return (
    <label className="ui-check">
      <input
        type="checkbox"
        checked={checked}
        disabled={disabled}
        onChange={(event) => onChange(event.target.checked)}
      />
      <span>{label}</span>
    </label>
  )
}

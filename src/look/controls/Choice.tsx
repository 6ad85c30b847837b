import { type ReactNode, useId } from 'react'

type ChoiceProps<T extends string> = {
  label: string
  hideLabel?: boolean
  options: readonly { id: T; label: ReactNode; hint?: string }[]
  value: T
  onChange: (id: T) => void
}

/** One of two to four, all in view; options with hints stand below each other. */
export function Choice<T extends string>({ label, hideLabel, options, value, onChange }: ChoiceProps<T>) {
  const id = useId()
  const list = options.some((option) => option.hint)
  return (
    <div className="ui-choice" role="radiogroup" aria-labelledby={id}>
      <span id={id} className={hideLabel ? 'ui-unseen' : 'ui-field-label'}>
        {label}
      </span>
      <div className={`ui-choice-options${list ? ' ui-choice-list' : ''}`}>
        {options.map((option) => (
          <label key={option.id} className="ui-choice-option">
            <input type="radio" name={id} checked={option.id === value} onChange={() => onChange(option.id)} />
            <span>
              {option.label}
              {option.hint && <small>{option.hint}</small>}
            </span>
          </label>
        ))}
      </div>
    </div>
  )
}

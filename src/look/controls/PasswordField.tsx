import type { ComponentProps } from 'react'
import { Icon } from '../icons/Icon'
import { Field } from './Field'

type PasswordFieldProps = ComponentProps<typeof Field> & {
  /** Whether the password can be read; the screen owns it, to hide the password again when it is sent. */
  reveal: boolean
  onReveal: (reveal: boolean) => void
}

export function PasswordField({ reveal, onReveal, ...field }: PasswordFieldProps) {
  return (
    <Field
      autoComplete="current-password"
      autoCapitalize="off"
      autoCorrect="off"
      spellCheck={false}
      {...field}
      type={reveal ? 'text' : 'password'}
    >
      <label className="ui-reveal" title="Показать пароль">
        <input
          type="checkbox"
          aria-label="Показать пароль"
          checked={reveal}
          disabled={field.disabled}
          onChange={(event) => onReveal(event.target.checked)}
        />
        <Icon name="eye" size={20} />
      </label>
    </Field>
  )
}

import type { ComponentProps } from 'react'
import { Icon } from '../icons/Icon'
import { Field } from './Field'

type PasswordFieldProps = ComponentProps<typeof Field> & {
  /** Whether the password can be read; the screen owns it, to hide the password again when it is sent. */
  reveal: boolean
  onReveal: (reveal: boolean) => void
  /** It was typed here. What the program remembers is shown to nobody. */
  readable?: boolean
}

export function PasswordField({ reveal, onReveal, readable = true, ...field }: PasswordFieldProps) {
  return (
    <Field
      autoComplete="current-password"
      autoCapitalize="off"
      autoCorrect="off"
      spellCheck={false}
      {...field}
      type={reveal && readable ? 'text' : 'password'}
    >
      {readable && (
        // One goes on typing: on a phone the keyboard would go away.
        <label className="ui-reveal" title="Показать пароль" onMouseDown={(event) => event.preventDefault()}>
          <input
            type="checkbox"
            aria-label="Показать пароль"
            checked={reveal}
            disabled={field.disabled}
            onChange={(event) => onReveal(event.target.checked)}
          />
          <Icon name="eye" size={20} />
        </label>
      )}
    </Field>
  )
}

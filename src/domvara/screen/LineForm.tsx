import type { ComponentProps, FormEvent } from 'react'
import { Button } from '@/look/controls/Button'
import { Field } from '@/look/controls/Field'

type LineFormProps = Omit<ComponentProps<typeof Field>, 'value' | 'onChange' | 'onSubmit'> & {
  value: string
  onChange: (value: string) => void
  /** On the button. */
  submit: string
  /** Nothing is an answer too. */
  mayBeEmpty?: boolean
  onSubmit: () => void
}

/** One line of text with its button. */
export function LineForm({ submit, mayBeEmpty, disabled, onChange, onSubmit, ...field }: LineFormProps) {
  const isEmpty = (field.type === 'password' ? field.value : field.value.trim()) === ''
  const send = (event: FormEvent) => {
    event.preventDefault()
    onSubmit()
  }
  return (
    <form className="household-line" onSubmit={send}>
      <Field {...field} disabled={disabled} onChange={(event) => onChange(event.target.value)} />
      <Button type="submit" disabled={disabled || (isEmpty && !mayBeEmpty)}>
        {submit}
      </Button>
    </form>
  )
}

import type { ComponentProps } from 'react'
import { Field } from './Field'
import { IconButton } from './IconButton'

type SearchFieldProps = Omit<ComponentProps<typeof Field>, 'value' | 'onChange'> & {
  value: string
  onChange: (value: string) => void
}

/** A search box with a button that empties it; Escape does the same. */
export function SearchField({ value, onChange, ...field }: SearchFieldProps) {
  return (
    <Field
      icon="search"
      hideLabel
      placeholder={field.label}
      enterKeyHint="search"
      {...field}
      type="search"
      value={value}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={(event) => {
        field.onKeyDown?.(event)
        if (event.key !== 'Escape' || !value) return
        event.stopPropagation()
        event.preventDefault()
        onChange('')
      }}
    >
      {value && <IconButton icon="close" size={16} label="Очистить" onClick={() => onChange('')} />}
    </Field>
  )
}

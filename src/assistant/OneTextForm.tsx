import { useState } from 'react'
import { Button } from '@/look/controls/Button'
import { Field } from '@/look/controls/Field'
import './assistantForms.css'

interface OneTextFormProps {
  title: string
  detail?: string
  label: string
  placeholder?: string
  maxLength: number
  initialText: string
  /** Answers what is wrong with the text; nothing when it was taken, or nobody wants it any more. */
  save: (text: string) => string | undefined
  onCancel: () => void
}

/** A small form under an answer. */
export function OneTextForm({ title, detail, initialText, save, onCancel, ...field }: OneTextFormProps) {
  const [text, setText] = useState(initialText)
  const [error, setError] = useState<string>()
  return (
    <form
      aria-label={title}
      className="ui-card"
      onSubmit={(event) => {
        event.preventDefault()
        setError(save(text))
      }}
    >
      <h3>{title}</h3>
      {detail && <p className="assistant-form-detail">{detail}</p>}
      <Field
        {...field}
        autoFocus
        autoComplete="off"
        value={text}
        error={error}
        onChange={(event) => {
          setText(event.target.value)
          setError(undefined)
        }}
      />
      <div className="assistant-form-buttons">
        <Button small kind="plain" onClick={onCancel}>
          Отмена
        </Button>
        <Button small kind="filled" type="submit" disabled={!text.trim()}>
          Сохранить
        </Button>
      </div>
    </form>
  )
}

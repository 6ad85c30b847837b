import { type ReactNode, useEffect, useRef, useState } from 'react'
import { showFailure } from '@/core/notify/showFailure'
import { Field } from '@/look/controls/Field'
import { IconButton } from '@/look/controls/IconButton'
import { Spinner } from '@/look/controls/Spinner'
import { currentFocus, returnFocus } from '@/look/overlay/focusOrigin'

interface ListFormProps {
  initial?: string
  placeholder: string
  submitLabel: string
  /** Gets the trimmed text, which is never empty, and closes the form when it's done. A failure is shown. */
  onSubmit: (text: string) => Promise<void>
  onCancel: () => void
  children?: ReactNode
}

/** One text to send off, at the head of the chat list. */
export function ListForm({ initial = '', placeholder, submitLabel, onSubmit, onCancel, children }: ListFormProps) {
  const [text, setText] = useState(initial)
  const [busy, setBusy] = useState(false)
  const input = useRef<HTMLInputElement>(null)
  const [origin] = useState(currentFocus)
  useEffect(() => () => returnFocus(origin), [origin])
  useEffect(() => {
    if (!busy) input.current?.focus()
  }, [busy])
  useEffect(() => input.current?.select(), []) // what one searched for gives way to what one types

  async function submit(): Promise<void> {
    if (busy || !text.trim()) return
    setBusy(true)
    try {
      await onSubmit(text.trim())
    } catch (error) {
      showFailure(error)
    } finally {
      setBusy(false)
    }
  }

  return (
    <form
      className="list-form"
      noValidate
      onSubmit={(event) => {
        event.preventDefault()
        void submit()
      }}
      onKeyDown={(event) => {
        if (event.key === 'Escape') onCancel()
      }}
    >
      {children}
      <Field
        ref={input}
        hideLabel
        label={placeholder}
        placeholder={placeholder}
        value={text}
        readOnly={busy} // it keeps the focus, or what he types would go to the open chat
        autoComplete="off"
        autoCapitalize="off"
        onChange={(event) => setText(event.target.value)}
      >
        {busy && <Spinner label="Ждём ответа сервера" />}
        <IconButton type="submit" icon="check" label={submitLabel} disabled={busy || !text.trim()} />
      </Field>
      <IconButton icon="close" label="Закрыть" onClick={onCancel} />
    </form>
  )
}

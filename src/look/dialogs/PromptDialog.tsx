import { type FormEvent, type KeyboardEvent, useEffect, useId, useState } from 'react'
import { closePromptDialog, type PromptRequest, usePromptDialog } from '@/core/ask/prompt'
import { Button } from '../controls/Button'
import { Field, TextArea } from '../controls/Field'
import { Dialog } from './Dialog'

/** A short text is mostly replaced. */
const selectAll = (field: HTMLInputElement | null) => field?.select()
/** A long one is written on, and the next key must not erase it. */
const goToEnd = (field: HTMLTextAreaElement | null) => {
  field?.setSelectionRange(field.value.length, field.value.length)
  field?.scrollTo(0, field.scrollHeight)
}

/** Asks for a text; spaces around it don't count. */
export function PromptDialog({
  title,
  initial = '',
  begun = initial,
  placeholder = '',
  submitLabel = 'OK',
  multiline = false,
  onSubmit,
  onLeft,
  onText,
  onClose,
}: PromptRequest & { onClose: () => void }) {
  const form = useId()
  const [text, setText] = useState(begun)
  useEffect(() => () => onText?.(''), [onText])

  const submit = (event: FormEvent | KeyboardEvent) => {
    event.preventDefault()
    if (!text.trim()) return
    onSubmit(text.trim())
    onClose()
  }
  const leave = () => {
    onClose()
    if (text.trim() && text !== initial) onLeft?.(text)
  }
  const field = {
    label: title,
    hideLabel: true,
    value: text,
    placeholder,
    autoFocus: true,
    onChange: ({ target }: { target: { value: string } }) => {
      setText(target.value)
      onText?.(target.value)
    },
  }
  return (
    <Dialog
      title={title}
      wide={multiline}
      keepOnStrayPress={multiline && text !== initial}
      onClose={leave}
      actions={
        <>
          {/* Tab and Enter, to save what he has written, lead here first. */}
          <Button onClick={({ detail }) => (detail === 0 ? leave() : onClose())}>Отмена</Button>
          <Button kind="filled" type="submit" form={form} disabled={!text.trim()}>
            {submitLabel}
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={submit}>
        {multiline ? (
          <TextArea
            {...field}
            ref={goToEnd}
            rows={5}
            onKeyDown={(event) => {
              if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) submit(event)
            }}
          />
        ) : (
          <Field {...field} ref={selectAll} autoComplete="off" />
        )}
      </form>
    </Dialog>
  )
}

/** Shows the prompts of `openPromptDialog`. The main screen renders it once. */
export function OpenPromptDialog() {
  const prompt = usePromptDialog()
  if (!prompt) return null
  // A submitted text may have opened the next prompt already: that one stays.
  const close = () => {
    if (usePromptDialog.getState() === prompt) closePromptDialog()
  }
  return <PromptDialog key={prompt.serial} {...prompt} onClose={close} />
}

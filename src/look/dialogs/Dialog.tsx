import { type ReactNode, type RefObject, useEffect, useEffectEvent, useId, useRef } from 'react'
import { createPortal } from 'react-dom'
import { IconButton } from '../controls/IconButton'

type DialogProps = {
  title: string
  /** Accessible name, where the title doesn't say what this is. */
  label?: string
  /** Escape, the cross, or a press beside the dialog. The caller then stops rendering it. None: only an answer ends it. */
  onClose?: () => void
  /** A question that has its own "no" needs no cross, and a stray press beside it answers nothing. */
  question?: boolean
  wide?: boolean
  /** Gets the focus at first, instead of the first control. */
  focus?: RefObject<HTMLElement | null>
  /** Buttons below the content: the way out first, the deed last. */
  actions?: ReactNode
  children: ReactNode
}

/** A modal dialog over everything else, open for as long as it is rendered. */
export function Dialog({ title, label, onClose, question, wide, focus, actions, children }: DialogProps) {
  const id = useId()
  const dialog = useRef<HTMLDialogElement>(null)
  const pressed = useRef(false)
  const placeFocus = useEffectEvent(() => focus?.current?.focus())

  useEffect(() => {
    const element = dialog.current
    if (!element) return
    element.showModal()
    placeFocus()
    return () => element.close()
  }, [])

  return createPortal(
    <dialog
      ref={dialog}
      className="ui-dialog"
      aria-label={label}
      aria-labelledby={label === undefined ? id : undefined}
      onCancel={(event) => {
        event.preventDefault()
        onClose?.()
      }}
      // A second Escape closes it without asking.
      onClose={(event) => onClose || event.currentTarget.showModal()}
      // A press that began inside, as when selecting text, is no press beside the dialog.
      onPointerDown={(event) => (pressed.current = event.target === event.currentTarget)}
      onClick={(event) => {
        if (!question && pressed.current && event.target === event.currentTarget) onClose?.()
      }}
    >
      <div className={`ui-dialog-panel${wide ? ' ui-dialog-wide' : ''}`}>
        <header className="ui-dialog-head">
          <h2 id={id}>{title}</h2>
          {!question && <IconButton icon="close" label="Закрыть" onClick={onClose} />}
        </header>
        <div className="ui-dialog-body">{children}</div>
        {actions && <footer className="ui-dialog-actions">{actions}</footer>}
      </div>
    </dialog>,
    document.body,
  )
}

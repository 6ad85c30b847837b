import { type ReactNode, useEffect, useId, useRef } from 'react'
import { IconButton } from '../controls/IconButton'
import { Overlay } from '../overlay/Overlay'
import { pressBeside } from '../overlay/overlayStack'
import { noteOpenDialog } from './openDialogs'

type DialogProps = {
  title: ReactNode
  /** Accessible name, where the title doesn't say what this is. */
  label?: string
  /**
   * Escape, a back step, the cross, or a press beside the dialog. The caller then stops rendering it.
   * Without it only an answer ends the dialog.
   */
  onClose?: () => void
  /** What the cross does, where "close" is too little. */
  closeLabel?: string
  /** It is there to be read: the cross gets the focus, not a field. */
  focusClose?: boolean
  /** A question that has its own "no" needs no cross, and a stray press beside it answers nothing. */
  question?: boolean
  /** Something in it would be lost: a stray press beside it leaves it open. */
  keepOnStrayPress?: boolean
  /** It comes by itself: whoever writes goes on writing until he turns to it. */
  unasked?: boolean
  wide?: boolean
  /** Most of the window, and all of a phone's: for a map. */
  roomy?: boolean
  /** On a phone it stands at the lower edge, where a thumb reaches. */
  low?: boolean
  /** News make it longer while it is open: downwards, so that nothing moves away under a finger. */
  growing?: boolean
  /** Buttons below the content: the way out first, the deed last. */
  actions?: ReactNode
  children: ReactNode
}

const firstFocus = (overlay: HTMLElement) =>
  overlay.querySelector<HTMLElement>('input:enabled, textarea:enabled, select:enabled') ??
  overlay.querySelector<HTMLElement>('[role="dialog"]')

/** A modal dialog, open for as long as it is rendered. An `autoFocus` inside gets the focus, else the first field. */
export function Dialog({
  title,
  label,
  onClose,
  closeLabel = 'Закрыть',
  focusClose,
  question,
  keepOnStrayPress = question,
  unasked,
  wide,
  roomy,
  low,
  growing,
  actions,
  children,
}: DialogProps) {
  const id = useId()
  const besideIt = useRef(false)
  useEffect(noteOpenDialog, [])
  const forms = Object.entries({ wide, roomy, low, growing }).map(([form, on]) => (on ? ` ui-dialog-${form}` : ''))

  return (
    // Not the browser's own modal dialog: that would put toasts, and menus opened from inside, out of reach.
    <Overlay modal unasked={unasked} onDismiss={() => onClose?.()} firstFocus={firstFocus}>
      <div
        className="ui-dialog"
        role="dialog"
        aria-modal
        aria-label={label}
        aria-labelledby={label === undefined ? id : undefined}
        tabIndex={-1}
        // A press that began inside, as when selecting text, is no press beside the dialog.
        onPointerDown={(event) => (besideIt.current = event.target === event.currentTarget)}
        onClick={(event) => {
          const beside = besideIt.current && event.target === event.currentTarget
          if (!beside || keepOnStrayPress) return
          onClose?.()
          pressBeside(event)
        }}
      >
        <div className={`ui-dialog-panel${forms.join('')}`}>
          <header className="ui-dialog-head">
            <h2 id={id}>{title}</h2>
            {onClose && !question && (
              <IconButton icon="close" label={closeLabel} autoFocus={focusClose} onClick={onClose} />
            )}
          </header>
          <div className="ui-dialog-body">{children}</div>
          {actions && <footer className="ui-dialog-actions">{actions}</footer>}
        </div>
      </div>
    </Overlay>
  )
}

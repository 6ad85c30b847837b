import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react'
import { isEditingField } from '@/core/mobile/keyboard'
import { useDrag } from '@/core/mobile/useDrag'
import { Icon, type IconName } from '../icons/Icon'
import { Overlay } from '../overlay/Overlay'
import { bestNamed, headerControls, isEnabled, menuKeyAction, moveTarget } from './keyboard'
import { keepInWindow, menuHeight, menuWidth } from './placement'

export interface ContextMenuItem {
  id: string
  label: ReactNode
  icon?: IconName
  /** Destroys something: such items stand last, apart and in red. */
  danger?: boolean
  disabled?: boolean
  onClick: () => void
}

interface ContextMenuProps {
  /** The point it opens at, in window pixels. */
  x: number
  y: number
  items: readonly ContextMenuItem[]
  /** What it is about. A sheet shows it, since it covers the thing itself. */
  title?: string
  /** Controls of its own above the items: a row of emoji, a volume slider. */
  header?: ReactNode
  /** The button that opened it; it goes on toggling by itself. */
  opener?: Element | null
  /** The caller then stops rendering the menu. */
  onClose: () => void
}

const DRAG_TO_CLOSE = 72

const itemButtons = (menu: Element) => [...menu.querySelectorAll<HTMLElement>('[role="menuitem"]')]

/** A menu at the pointer or, on a touch phone, a sheet at the bottom. */
export function ContextMenu({ x, y, items, title, header, opener, onClose }: ContextMenuProps) {
  const [sheet] = useState(
    () => document.documentElement.dataset.mobile === '1' && matchMedia('(pointer: coarse)').matches,
  )
  const [typing] = useState(isEditingField)
  const headerRef = useRef<HTMLDivElement>(null)
  const typed = useRef('')
  const safe = items.filter((item) => !item.danger)
  const danger = items.filter((item) => item.danger)
  const ordered = [...safe, ...danger]
  const separator = safe.length > 0 && danger.length > 0

  const choose = (item: ContextMenuItem | undefined) => {
    if (!item || item.disabled) return
    item.onClick()
    onClose()
  }

  /**
   * Whoever types a name comes to it. One that isn't there leaves nothing chosen, or Enter would take another. However
   * slowly the letters come, they are one word: the last one of a name leads to nobody else.
   */
  const lookFor = (word: string, menu: HTMLElement, buttons: readonly HTMLElement[]) => {
    typed.current = word
    const begins = word.trim()
    ;((begins && bestNamed(buttons, begins)) || menu).focus()
  }

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const buttons = itemButtons(event.currentTarget)
    const focused = document.activeElement
    const index = buttons.findIndex((button) => button === focused)
    const { key, ctrlKey, altKey, metaKey } = event
    const word = typed.current
    const isLetter = key.length === 1 && (word !== '' || key !== ' ')
    if ((isLetter || (word && key === 'Backspace')) && !ctrlKey && !altKey && !metaKey && !isEditingField()) {
      event.preventDefault()
      lookFor(isLetter ? word + key : word.slice(0, -1), event.currentTarget, buttons)
      return
    }
    if (index >= 0 && (event.key === 'Enter' || event.key === ' ')) {
      event.preventDefault()
      choose(ordered[index])
      return
    }
    const controls = headerControls(headerRef.current)
    const action = menuKeyAction(event, focused, controls)
    if (!action) return
    event.preventDefault()
    typed.current = ''
    if (action === 'close') onClose()
    else moveTarget([...controls, ...buttons], focused, action)?.focus()
  }

  const button = (item: ContextMenuItem) => (
    <button
      key={item.id}
      type="button"
      role="menuitem"
      tabIndex={-1}
      className={`ui-menu-item${item.danger ? ' ui-menu-danger' : ''}`}
      disabled={item.disabled}
      onClick={() => choose(item)}
    >
      {item.icon && <Icon name={item.icon} size={sheet ? 20 : 16} />}
      <span>{item.label}</span>
    </button>
  )
  const content = (
    <>
      {(header || safe.length > 0) && (
        <div className="ui-menu-safe">
          {header && (
            <div ref={headerRef} className="ui-menu-header">
              {header}
            </div>
          )}
          {safe.map(button)}
        </div>
      )}
      {separator && <hr className="ui-menu-separator" />}
      {danger.map(button)}
    </>
  )

  const firstItem = (element: HTMLElement) => itemButtons(element).find(isEnabled)
  // A sheet leaves a text field the focus, and with it the keyboard on the screen.
  if (sheet)
    return (
      <Overlay onDismiss={onClose} firstFocus={typing ? undefined : firstItem}>
        <Sheet onClose={onClose} onKeyDown={onKeyDown}>
          {title && <h2 className="ui-cut ui-sheet-title">{title}</h2>}
          {content}
        </Sheet>
      </Overlay>
    )

  const keeps = (pressed: Node) => opener?.contains(pressed) ?? false
  const size = { width: innerWidth, height: innerHeight }
  const width = menuWidth(size)
  const height = menuHeight({ items: items.length, header: Boolean(header), separator }, size)
  return (
    <Overlay onDismiss={onClose} keeps={keeps} firstFocus={firstItem}>
      <div
        className="ui-menu"
        role="menu"
        tabIndex={-1}
        aria-label="Действия"
        style={{ ...keepInWindow(x, y, { width, height }, size), width, maxHeight: height }}
        onKeyDown={onKeyDown}
      >
        {content}
      </div>
    </Overlay>
  )
}

interface SheetProps {
  onClose: () => void
  onKeyDown: (event: KeyboardEvent<HTMLElement>) => void
  children: ReactNode
}

function Sheet({ onClose, onKeyDown, children }: SheetProps) {
  // The press that opened the sheet ends on its veil or on an item, and must neither close it again nor choose.
  const armed = useRef(false)
  const pressed = useRef(false)
  const [shift, setShift] = useState(0)
  const drag = useDrag({
    begin({ currentTarget, pointerId }) {
      currentTarget.setPointerCapture(pointerId)
      return true
    },
    move: ({ y }) => setShift(Math.max(0, y)),
    letGo: ({ y }) => (y > DRAG_TO_CLOSE ? onClose() : setShift(0)),
    putBack: () => setShift(0),
  })

  return (
    <div
      className="ui-sheet-veil"
      onPointerDownCapture={() => (pressed.current = true)}
      onClickCapture={(event) => {
        if (!pressed.current && event.detail > 0) event.stopPropagation() // a screen reader's click has no press
      }}
      onMouseDown={(event) => {
        if (!(event.target instanceof HTMLInputElement)) event.preventDefault() // whoever was writing writes on
      }}
      onPointerDown={(event) => (armed.current = event.target === event.currentTarget)}
      onClick={(event) => {
        if (armed.current && event.target === event.currentTarget) onClose()
        armed.current = false
      }}
    >
      <div
        className={`ui-sheet${shift > 0 ? ' ui-sheet-dragged' : ''}`}
        role="menu"
        tabIndex={-1}
        aria-label="Действия"
        style={{ translate: `0 ${shift}px` }}
        onKeyDown={onKeyDown}
      >
        <div className="ui-sheet-handle" {...drag} />
        <div className="ui-sheet-content">{children}</div>
      </div>
    </div>
  )
}

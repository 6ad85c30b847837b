import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { isEditingField } from '@/core/mobile/keyboard'
import { typesOnScreen } from '@/core/platform/detect'
import { keepInWindow, WINDOW_MARGIN } from '../menu/placement'
import { Overlay } from '../overlay/Overlay'

type PopoverProps = {
  /** The button that opened it; it goes on toggling by itself. */
  anchor: RefObject<HTMLElement | null>
  label: string
  /** A press elsewhere or Escape. The caller then stops rendering it. */
  onClose: () => void
  /** For more than a small form. */
  wide?: boolean
  children: ReactNode
}

const GAP = 6

/** Whoever opened it with the mouse while he writes goes on writing. A phone's keyboard makes room for it. */
const firstFocus = (panel: HTMLElement) =>
  panel.querySelector<HTMLElement>('input, textarea, select') ??
  (isEditingField() && !typesOnScreen() ? null : panel.querySelector('button'))

/** A small panel beside its button: below it where there is room, else above. */
export function Popover({ anchor, label, onClose, wide = false, children }: PopoverProps) {
  const [place, setPlace] = useState<{ left: number; top: number; maxHeight: number }>()
  const panel = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    const element = panel.current
    const button = anchor.current
    if (!element || !button) return
    const arrange = () => {
      const at = button.getBoundingClientRect()
      const box = { width: element.offsetWidth, height: element.scrollHeight + 2 }
      const below = innerHeight - at.bottom - GAP - WINDOW_MARGIN
      const above = at.top - GAP - WINDOW_MARGIN
      const under = box.height <= below || below >= above
      const maxHeight = under ? below : above
      const y = under ? at.bottom + GAP : at.top - GAP - Math.min(box.height, maxHeight)
      // Right edges meet when the button stands in the right half.
      const x = at.left + at.width / 2 > innerWidth / 2 ? at.right - box.width : at.left
      const { left } = keepInWindow(x, y, box, { width: innerWidth, height: innerHeight })
      setPlace({ left, top: y, maxHeight })
    }
    arrange()
    const observer = new ResizeObserver(arrange)
    observer.observe(element)
    addEventListener('resize', arrange)
    addEventListener('scroll', arrange, { capture: true, passive: true })
    return () => {
      observer.disconnect()
      removeEventListener('resize', arrange)
      removeEventListener('scroll', arrange, true)
    }
  }, [anchor])

  return (
    <Overlay
      onDismiss={onClose}
      keeps={(pressed) => anchor.current?.contains(pressed) ?? false}
      firstFocus={firstFocus}
    >
      <div
        ref={panel}
        className={`ui-popover${wide ? ' ui-popover-wide' : ''}`}
        role="dialog"
        aria-label={label}
        style={place}
      >
        {children}
      </div>
    </Overlay>
  )
}

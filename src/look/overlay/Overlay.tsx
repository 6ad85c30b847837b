import {
  type ReactNode,
  type SyntheticEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { isAskedFor } from '@/core/window/meantPresses'
import { isWriting, whenNoticed } from '@/core/window/writing'
import { currentFocus, rememberFocus, returnFocus } from './focusOrigin'
import { layAboveFullScreen } from './fullScreen'
import { type DismissedBy, pushOverlay } from './overlayStack'

interface OverlayProps {
  /** Escape, a back step, or a press elsewhere. Whoever must not close on one of them stays. */
  onDismiss: (by: DismissedBy) => void
  /** Presses outside that leave it open. */
  keeps?: (pressed: Node) => boolean
  /** Covers the page: nothing below can be reached. */
  modal?: boolean
  /** It only fades out: the page is free again. */
  leaving?: boolean
  /** What gets the focus at first, unless something inside has it already. Without it the focus is left alone. */
  firstFocus?: (overlay: HTMLElement) => HTMLElement | null | undefined
  children: ReactNode
}

/**
 * React hands events of a portal on to the components around it: a click in a row's menu would open the row.
 * Stopping the page's own event too would hide it from the document's listeners.
 */
function keepInside(event: SyntheticEvent): void {
  event.isPropagationStopped = () => true
}

/** Whatever lies over the page while it is rendered; the newest lies on top. */
export function Overlay({ onDismiss, keeps, modal = false, leaving = false, firstFocus, children }: OverlayProps) {
  const ref = useRef<HTMLDivElement>(null)
  const [origin] = useState(currentFocus) // while rendering: an `autoFocus` inside moves it before any effect
  const [asked] = useState(isAskedFor)
  /** Whoever writes as it comes up by itself, as a call does, goes on writing until he turns to it. */
  const [noticed, setNoticed] = useState(() => asked || !isWriting())
  const dismiss = useEffectEvent(onDismiss)
  const kept = useEffectEvent((pressed: Node) => keeps?.(pressed) ?? false)
  const placeFocus = useEffectEvent((element: HTMLElement) => {
    if (!element.contains(document.activeElement)) firstFocus?.(element)?.focus({ preventScroll: true })
    return Boolean(firstFocus)
  })

  useLayoutEffect(() => (ref.current ? layAboveFullScreen(ref.current) : undefined), [])
  useEffect(() => (noticed ? undefined : whenNoticed(ref.current!, () => setNoticed(true))), [noticed])
  useEffect(() => {
    const element = ref.current
    if (!element || leaving) return undefined
    rememberFocus(element, origin)
    const remove = pushOverlay({
      element,
      modal: modal && noticed,
      keeps: (pressed) => !noticed || kept(pressed),
      dismiss: (by) => dismiss(by),
    })
    const moved = noticed && placeFocus(element)
    return () => {
      remove()
      if (moved) returnFocus(origin)
    }
  }, [modal, leaving, origin, noticed])

  return createPortal(
    <div
      ref={ref}
      className={`ui-overlay${modal ? ' ui-overlay-modal' : ''}${asked ? '' : ' ui-unasked'}`}
      onClick={keepInside}
      onDoubleClick={keepInside}
      onContextMenu={keepInside}
      onKeyDown={keepInside}
      onPaste={keepInside}
      onPointerDown={keepInside}
      onMouseDown={keepInside}
      onTouchStart={keepInside}
      onDragOver={keepInside}
      onDrop={keepInside}
    >
      {children}
    </div>,
    document.body,
  )
}

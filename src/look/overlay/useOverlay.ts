import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import { currentFocus, rememberFocus, returnFocus } from './focusOrigin'
import { pushOverlay } from './overlayStack'

interface OverlayOptions {
  /** Escape, a back step, or a press elsewhere. */
  onDismiss: () => void
  /** Presses outside that leave it open. */
  keeps?: (pressed: Node) => boolean
  modal?: boolean
  /** What gets the focus at first, unless something inside has it already. Without it the focus is left alone. */
  firstFocus?: (overlay: HTMLElement) => HTMLElement | null | undefined
}

/** Makes the element behind the answered ref an overlay while the component lives. Its class is `ui-overlay`. */
export function useOverlay({
  onDismiss,
  keeps,
  modal = false,
  firstFocus,
}: OverlayOptions): RefObject<HTMLDivElement | null> {
  const ref = useRef<HTMLDivElement>(null)
  const [origin] = useState(currentFocus) // while rendering: an `autoFocus` inside moves it before any effect
  const dismiss = useEffectEvent(onDismiss)
  const kept = useEffectEvent((pressed: Node) => keeps?.(pressed) ?? false)
  const placeFocus = useEffectEvent((element: HTMLElement) => {
    if (!element.contains(document.activeElement)) firstFocus?.(element)?.focus({ preventScroll: true })
    return Boolean(firstFocus)
  })

  useEffect(() => {
    const element = ref.current
    if (!element) return
    rememberFocus(element, origin)
    const remove = pushOverlay({ element, modal, keeps: (pressed) => kept(pressed), dismiss: () => dismiss() })
    const moved = placeFocus(element)
    return () => {
      remove()
      if (moved) returnFocus(origin)
    }
  }, [modal, origin])

  return ref
}

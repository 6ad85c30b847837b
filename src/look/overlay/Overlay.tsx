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
import { typesOnScreen } from '@/core/platform/detect'
import { isAskedFor } from '@/core/window/meantPresses'
import { cameInPause, fieldInUse, interruptsWriting } from '@/core/window/writing'
import { currentFocus, rememberFocus, returnFocus } from './focusOrigin'
import { layAboveFullScreen } from './fullScreen'
import { type DismissedBy, pushOverlay, shieldPage } from './overlayStack'

interface OverlayProps {
  /** Escape, a back step, or a press elsewhere. Whoever must not close on one of them stays. */
  onDismiss: (by: DismissedBy) => void
  /** Presses outside that leave it open. */
  keeps?: (pressed: Node) => boolean
  /** Covers the page: nothing below can be reached. */
  modal?: boolean
  /** What can still be pressed beside a modal one, as a selector. Presses must reach it. */
  spares?: string
  /** It only fades out: the page is free again. */
  leaving?: boolean
  /** News: whoever writes goes on writing until he turns to it, by a press or by Tab. A phone's keyboard makes room. */
  unasked?: boolean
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

/** Its name, for a screen reader: one that gets the focus tells it by itself. */
function nameOf(overlay: HTMLElement): string {
  const dialog = overlay.querySelector('[role="dialog"]')
  const title = document.getElementById(dialog?.getAttribute('aria-labelledby') ?? '')
  return dialog?.getAttribute('aria-label') ?? title?.textContent ?? ''
}

/**
 * Whatever lies over the page while it is rendered; the newest lies on top. Who gets a key or a press when it comes up:
 *
 * | It comes up                     | Letters go                           | Presses                                          |
 * | ------------------------------- | ------------------------------------ | ------------------------------------------------ |
 * | after a press: he asked for it  | into it                              | count at once                                    |
 * | `unasked`, as a call that rings | on in his text, until he turns to it | pass it by for half a second                     |
 * | through `askInPause`            | likewise                             | likewise, and beside it close it and still count |
 * | otherwise, as after a long wait | likewise if he is in mid-sentence    | pass it by for half a second                     |
 *
 * At a desk, a press that closes any dialog also opens the chat that it meets. On a phone the keyboard makes room for
 * all of them, unless he is in mid-sentence, and a press beside a question only closes it.
 */
export function Overlay(props: OverlayProps) {
  const { onDismiss, keeps, modal = false, spares, leaving = false, unasked = false, firstFocus, children } = props
  const ref = useRef<HTMLDivElement>(null)
  const news = useRef<HTMLSpanElement>(null)
  const isPlaced = useRef(false)
  const [origin] = useState(currentFocus) // while rendering: an `autoFocus` inside moves it before any effect
  const [asked] = useState(isAskedFor)
  const [before] = useState(() => ({ field: fieldInUse(), interrupted: !asked && interruptsWriting(), unasked }))
  const [passesPresses] = useState(() => modal && !asked && cameInPause())
  /** Where he writes on; until he has answered, as a call. */
  const writtenIn =
    (before.interrupted && unasked === before.unasked) || (unasked && !typesOnScreen()) ? before.field : undefined
  const dismiss = useEffectEvent(onDismiss)
  const kept = useEffectEvent((pressed: Node) => keeps?.(pressed) ?? false)
  const sparedNow = useEffectEvent(() => spares)
  const placeFocus = useEffectEvent((element: HTMLElement) => {
    const focused = document.activeElement
    const isInside = element.contains(focused)
    const isChosen = isPlaced.current && focused instanceof HTMLButtonElement // by Tab: at first it was none of his
    const isFree = (isInside && !isChosen) || focused === document.body
    isPlaced.current = true
    const target = writtenIn?.isConnected ? isFree && writtenIn : !isInside && firstFocus?.(element)
    if (target) target.focus({ preventScroll: true })
    return Boolean(firstFocus)
  })

  useLayoutEffect(() => (ref.current ? layAboveFullScreen(ref.current) : undefined), [])
  useEffect(() => {
    const element = ref.current
    if (!element || leaving) return undefined
    rememberFocus(element, origin)
    const remove = pushOverlay({ element, modal, spares: sparedNow, writtenIn, passesPresses, keeps: kept, dismiss })
    const moved = placeFocus(element)
    if (news.current) news.current.textContent = nameOf(element)
    return () => {
      remove()
      if (moved) returnFocus(origin)
    }
  }, [modal, leaving, origin, writtenIn, passesPresses])
  useEffect(shieldPage, [spares]) // by itself: the focus stays where it is

  return createPortal(
    <div
      ref={ref}
      className={`ui-overlay${modal ? ' ui-overlay-modal' : ''}${asked && !unasked ? '' : ' ui-unasked'}`}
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
      {writtenIn && <span ref={news} className="ui-unseen" role="alert" />}
    </div>,
    document.body,
  )
}

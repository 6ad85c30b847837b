import { stopsScrolling } from '@/core/mobile/useDrag'

const BUTTON = 'button, summary, [role="button"]'
/** Every phone makes a click of what is shorter and lies still. */
const SHORT_MS = 300
/** A resting finger trembles so much. */
const STILL_PX = 10
/** Nothing scrolls or is dragged from these, as their style says: a thumb may slip on them. */
const SLIPPERY = 'pinch-zoom'
/** So soon a phone sends its own click, if it does. */
const CLICK_COMES_MS = 60

interface Press {
  button: Element
  at: number
  x: number
  y: number
  slipped: boolean
}

/**
 * A finger that is lifted from the button that it met has pressed it, however long that took. Android makes no click of a
 * long press, nor of one that slips: old, cold and shaking hands could neither take a call nor end it. Whatever means
 * something else when it is held prevents the default of its `contextmenu`.
 */
export function takeSlowPresses(page: Window = window): void {
  let press: Press | undefined
  let menu: Event | undefined
  let waiting: ReturnType<typeof setTimeout> | undefined
  let made: Event | undefined

  const onDown = ({ target, isPrimary, pointerType, timeStamp: at, clientX: x, clientY: y }: PointerEvent) => {
    clearTimeout(waiting)
    press = menu = made = undefined
    if (!isPrimary || pointerType === 'mouse' || stopsScrolling()) return
    const button = (target as Element).closest(BUTTON)
    if (button) press = { button, at, x, y, slipped: false }
  }
  const onMove = ({ clientX, clientY }: PointerEvent) => {
    if (!press || Math.hypot(clientX - press.x, clientY - press.y) <= STILL_PX) return
    press.slipped = true
    if (getComputedStyle(press.button).touchAction !== SLIPPERY) press = undefined
  }
  const onUp = (event: PointerEvent) => {
    onMove(event)
    if (press && (press.slipped || event.timeStamp - press.at > SHORT_MS))
      waiting = setTimeout(click, CLICK_COMES_MS, press.button, event)
    press = undefined
  }
  const click = (button: Element, { clientX, clientY, pointerType }: PointerEvent) => {
    const { ownerDocument } = button
    if (menu?.defaultPrevented || button.matches(':disabled')) return
    if (!button.contains(ownerDocument.elementFromPoint(clientX, clientY))) return
    const place = { clientX, clientY, view: ownerDocument.defaultView, pointerType }
    made = new PointerEvent('click', { ...place, detail: 1, bubbles: true, cancelable: true, composed: true })
    button.dispatchEvent(made)
  }
  /** The phone's own click counts, unless it comes too late. */
  const onClick = (event: MouseEvent) => {
    if (event === made || event.detail === 0) return
    clearTimeout(waiting)
    if (!made) return
    event.stopImmediatePropagation()
    event.preventDefault()
  }
  page.addEventListener('pointerdown', onDown, true)
  page.addEventListener('pointermove', onMove, true)
  page.addEventListener('pointerup', onUp, true)
  page.addEventListener('pointercancel', () => (press = undefined), true)
  page.addEventListener('contextmenu', (event) => (menu = event), true)
  page.addEventListener('click', onClick, true)
}

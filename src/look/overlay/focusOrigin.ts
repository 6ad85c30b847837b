import { restOfLetters } from '@/core/window/writing'

/** Where the focus was before something took it, and before whatever that was in took it. */
export interface FocusOrigin {
  element: Element | null
  earlier?: FocusOrigin
}

const origins = new WeakMap<Element, FocusOrigin>()
const heirs = new WeakMap<Element, Element>()

export const currentFocus = (): FocusOrigin => focusOriginOf(document.activeElement)

export function focusOriginOf(element: Element | null): FocusOrigin {
  let holder = element
  while (holder && !origins.has(holder)) holder = holder.parentElement
  return { element, earlier: holder ? origins.get(holder) : undefined }
}

/** For an overlay, or whatever else goes while the focus may be in it. */
export function rememberFocus(holder: Element, origin: FocusOrigin): void {
  origins.set(holder, origin)
}

/** For a row that is about to go, perhaps while what it opened has the focus. */
export const leaveFocusTo = (heir: Element, row: Element): unknown => heirs.set(row, heir)

/** What stands in its place now. */
function successorOf(element: Element | null): Element | null {
  const gone = new Set<Element>()
  let at = element
  while (at && !at.isConnected && !gone.has(at)) {
    gone.add(at)
    at = heirs.get(at) ?? null
  }
  return at
}

/** Gives the focus back unless something took it meanwhile. A menu's item is gone by then: its row gets it. */
export function returnFocus(origin: FocusOrigin): void {
  setTimeout(() => {
    if (document.activeElement && document.activeElement !== document.body) return
    for (let at: FocusOrigin | undefined = origin; at; at = at.earlier) {
      const element = successorOf(at.element)
      if (!(element instanceof HTMLElement) || !element.isConnected || element === document.body) continue
      element.focus({ preventScroll: true })
      return
    }
  }, restOfLetters())
}

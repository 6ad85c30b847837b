/** Where the focus was before something took it, and before whatever that was in took it. */
export interface FocusOrigin {
  element: Element | null
  earlier?: FocusOrigin
}

const origins = new WeakMap<Element, FocusOrigin>()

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

/** Gives the focus back unless something took it meanwhile. A menu's item is gone by then: its row gets it. */
export function returnFocus(origin: FocusOrigin): void {
  setTimeout(() => {
    if (document.activeElement && document.activeElement !== document.body) return
    for (let at: FocusOrigin | undefined = origin; at; at = at.earlier) {
      if (!(at.element instanceof HTMLElement) || at.element === document.body || !at.element.isConnected) continue
      at.element.focus({ preventScroll: true })
      return
    }
  })
}

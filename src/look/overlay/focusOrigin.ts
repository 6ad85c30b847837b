/** Where the focus was before an overlay took it, and before the overlay that it was in. */
export interface FocusOrigin {
  element: Element | null
  earlier?: FocusOrigin
}

const origins = new WeakMap<Element, FocusOrigin>()

export function currentFocus(): FocusOrigin {
  const element = document.activeElement
  const overlay = element?.closest('.ui-overlay')
  return { element, earlier: overlay ? origins.get(overlay) : undefined }
}

export function rememberFocus(overlay: Element, origin: FocusOrigin): void {
  origins.set(overlay, origin)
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

import { addBackHandler } from '@/core/window/backNavigation'

/** Something that lies over the page until it is dismissed. */
export interface Overlay {
  element: HTMLElement
  /** Covers everything below it; toasts stay within reach. */
  modal: boolean
  /** Whether a press at this place leaves it open. */
  keeps: (pressed: Node) => boolean
  dismiss: () => void
}

let open: readonly Overlay[] = []

function onPress({ target }: Event): void {
  const top = open.at(-1)
  if (!top || top.modal || !(target instanceof Node)) return // beside a modal one there are only toasts
  if (!top.element.contains(target) && !top.keeps(target)) top.dismiss()
}

function onKey(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return
  event.preventDefault()
  open.at(-1)?.dismiss()
}

function listen(): void {
  // Presses are caught on their way down: a dragged element may stop them later.
  document.addEventListener('mousedown', onPress, true)
  document.addEventListener('touchstart', onPress, { capture: true, passive: true })
  document.addEventListener('keydown', onKey)
}

function stopListening(): void {
  document.removeEventListener('mousedown', onPress, true)
  document.removeEventListener('touchstart', onPress, true)
  document.removeEventListener('keydown', onKey)
}

/** Makes everything below the newest modal overlay unreachable, for the keyboard and for screen readers too. */
function shieldPage(): void {
  const cover = open.findLast((overlay) => overlay.modal)?.element
  for (const child of document.body.children) {
    const below = cover && cover.compareDocumentPosition(child) & Node.DOCUMENT_POSITION_PRECEDING
    child.toggleAttribute('inert', Boolean(below) && child.id !== 'toast-root')
  }
}

/** Escape, a back step and presses elsewhere go to the newest overlay alone. The answer takes it off again. */
export function pushOverlay(overlay: Overlay): () => void {
  if (!open.length) listen()
  open = [...open, overlay]
  shieldPage()
  const removeBack = addBackHandler(() => {
    overlay.dismiss()
    return true
  })
  return () => {
    removeBack()
    open = open.filter((other) => other !== overlay)
    shieldPage()
    if (!open.length) stopListening()
  }
}

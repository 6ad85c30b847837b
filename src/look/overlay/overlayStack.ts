import { signal } from '@/core/signal'
import { addBackHandler } from '@/core/window/backNavigation'
import { arrangeToasts } from './toastPlace'

/** What asks an overlay to close. It may decline by staying. */
export type DismissedBy = 'escape' | 'back' | 'press'

/** An element with this attribute can be reached while something modal covers the rest of the page. */
export const STAYS_USABLE = 'data-stays-usable'

/** Something that lies over the page until it is dismissed. */
export interface Overlay {
  element: HTMLElement
  /** Covers everything below it; toasts stay within reach. */
  modal: boolean
  /** A field below it that can be written in all the same. */
  writtenIn?: HTMLElement
  /** Whether a press at this place leaves it open. */
  keeps: (pressed: Node) => boolean
  dismiss: (by: DismissedBy) => void
}

let open: readonly Overlay[] = []

/** Whether something modal lies over the page: nobody reads what is below it. */
export const isPageCovered = (): boolean => open.some(({ modal }) => modal)

const coverChanges = signal()
export const onCoverChange = coverChanges.subscribe

function onPress({ target }: Event): void {
  const top = open.at(-1)
  if (!top || top.modal || !(target instanceof Node)) return // beside a modal one there are only toasts
  if (!top.element.contains(target) && !top.keeps(target)) top.dismiss('press')
}

function onKey(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return
  event.preventDefault()
  open.at(-1)?.dismiss('escape')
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

let shielded: Element[] = []
/** What a screen adds beside the spared elements meanwhile is covered too. */
let additions: MutationObserver | undefined

/** Makes the element unreachable, but for the spared ones in it. */
function shield(element: Element, spared: readonly Element[]): void {
  if (spared.includes(element)) return
  if (!spared.some((other) => element.contains(other))) {
    element.toggleAttribute('inert', true)
    shielded.push(element)
    return
  }
  additions ??= new MutationObserver(() => shieldPage())
  additions.observe(element, { childList: true })
  for (const child of element.children) shield(child, spared)
}

/** Makes everything below the newest modal overlay unreachable, for the keyboard and for screen readers too. */
function shieldPage(): void {
  const before = shielded
  shielded = []
  additions?.disconnect()
  const cover = open.findLastIndex((overlay) => overlay.modal)
  if (cover >= 0) {
    const marked = document.querySelectorAll(`[${STAYS_USABLE}], #toast-root`)
    const above = open.slice(cover).flatMap(({ element, writtenIn }) => (writtenIn ? [element, writtenIn] : [element]))
    const spared = [...above, ...marked]
    for (const child of document.body.children) shield(child, spared)
  }
  for (const element of before) if (!shielded.includes(element)) element.removeAttribute('inert')
}

/** Escape, a back step and presses elsewhere go to the newest overlay alone. The answer takes it off again. */
export function pushOverlay(overlay: Overlay): () => void {
  if (!open.length) listen()
  open = [...open, overlay]
  shieldPage()
  arrangeToasts()
  if (overlay.modal) coverChanges.tell()
  const removeBack = addBackHandler(() => {
    overlay.dismiss('back')
    return true
  })
  return () => {
    removeBack()
    open = open.filter((other) => other !== overlay)
    shieldPage()
    arrangeToasts()
    if (overlay.modal) coverChanges.tell()
    if (!open.length) stopListening()
  }
}

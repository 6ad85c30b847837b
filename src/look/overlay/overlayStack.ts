import { typesOnScreen } from '@/core/platform/detect'
import { signal } from '@/core/signal'
import { addBackHandler } from '@/core/window/backNavigation'
import { notePassedBy } from '@/core/window/writing'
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
  /** What can still be pressed beside it, as a selector: also what comes there meanwhile. */
  spares?: () => string | undefined
  /** Nobody asked for it: a press beside it closes it, and is still for what lies there. */
  passesPresses?: boolean
  /** Whether a press at this place leaves it open. */
  keeps: (pressed: Node) => boolean
  dismiss: (by: DismissedBy) => void
}

/** The body has it while the newest modal one leaves some of the page within reach: the rest is to look so. */
const SPARES = 'data-spares'

let open: readonly Overlay[] = []

/** Whether something modal lies over the page: nobody reads what is below it. */
export const isPageCovered = (): boolean => open.some(({ modal }) => modal)

const coverChanges = signal()
export const onCoverChange = coverChanges.subscribe

/** A press that began in the newest one, as when selecting text, isn't beside it, wherever it ends. */
let beganInside = false

/** On what it dims, or on the shielded page itself, as long as it lets presses through. */
const isBeside = ({ element }: Overlay, target: Element) =>
  element.contains(target) ? target.matches('[role="dialog"]') : target.querySelector('[inert]') !== null

function pressAt(clientX: number, clientY: number): void {
  const target = document.elementFromPoint(clientX, clientY)
  target?.closest<HTMLElement>('input, textarea')?.focus()
  target?.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, clientX, clientY }))
}

/** An element with this attribute is also meant by a press that closes a dialog above it. */
export const MEANT_BESIDE = 'data-meant-beside'

/** For a dialog that this press has closed. On a phone one taps beside it to put it away, wherever that is. */
export function pressBeside({ clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>): void {
  notePassedBy()
  if (typesOnScreen()) return
  setTimeout(() => document.elementFromPoint(clientX, clientY)?.closest<HTMLElement>(`[${MEANT_BESIDE}]`)?.click())
}

/** Whoever pressed something, and met a question that nobody had asked for, meant what he pressed. */
function onClick(event: MouseEvent): void {
  const top = open.at(-1)
  const { target, detail, clientX, clientY } = event
  if (!top?.passesPresses || detail === 0 || beganInside || !(target instanceof Element) || !isBeside(top, target))
    return
  // On a phone one taps beside a question to put it away, as soon as it is there: the call's button may lie below.
  if (typesOnScreen() && top.element.contains(target)) return
  event.stopPropagation()
  top.dismiss('press')
  notePassedBy()
  setTimeout(() => open.includes(top) || pressAt(clientX, clientY))
}

function onPress({ target }: Event): void {
  const top = open.at(-1)
  if (!top || !(target instanceof Node)) return
  beganInside = top.modal && target instanceof Element && !isBeside(top, target) // or on a toast
  if (top.modal) return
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
  document.addEventListener('click', onClick, true)
  document.addEventListener('keydown', onKey)
}

function stopListening(): void {
  document.removeEventListener('mousedown', onPress, true)
  document.removeEventListener('touchstart', onPress, true)
  document.removeEventListener('click', onClick, true)
  document.removeEventListener('keydown', onKey)
  beganInside = false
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
export function shieldPage(): void {
  const before = shielded
  shielded = []
  additions?.disconnect()
  const cover = open.findLastIndex((overlay) => overlay.modal)
  // What lies under another dialog, or a photo, can't be seen.
  const spares = open.findIndex((overlay) => overlay.modal) === cover ? open[cover]?.spares?.() : undefined
  if (cover >= 0) {
    const marked = document.querySelectorAll([`[${STAYS_USABLE}]`, '#toast-root', spares ?? []].flat().join())
    const above = open.slice(cover).flatMap(({ element, writtenIn }) => (writtenIn ? [element, writtenIn] : [element]))
    const spared = [...above, ...marked]
    for (const child of document.body.children) shield(child, spared)
  }
  for (const element of before) if (!shielded.includes(element)) element.removeAttribute('inert')
  document.body.toggleAttribute(SPARES, spares !== undefined)
}

/** Escape, a back step and presses elsewhere go to the newest overlay alone. The answer takes it off again. */
export function pushOverlay(overlay: Overlay): () => void {
  if (!open.length) listen()
  open = [...open, overlay]
  shieldPage()
  arrangeToasts()
  if (overlay.modal) coverChanges.tell()
  const removeBack = addBackHandler(() => {
    notePassedBy()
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

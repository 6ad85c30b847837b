import { useLayoutEffect } from 'react'

/** Part of the window, in its pixels. */
export interface Box {
  left: number
  right: number
  top: number
  bottom: number
}

const GAP = 8

/** The place nearest to the usual one where the toasts cover none of these; none when there is no such place. */
export function freeToastTop(
  toasts: Box,
  taken: readonly Box[],
  free: Pick<Box, 'top' | 'bottom'>,
): number | undefined {
  const height = toasts.bottom - toasts.top
  const inTheWay = taken.filter((box) => box.left < toasts.right && toasts.left < box.right)
  const fits = (top: number) =>
    top >= free.top &&
    top + height <= free.bottom &&
    inTheWay.every((box) => top >= box.bottom || top + height <= box.top)
  if (fits(toasts.top)) return toasts.top
  return inTheWay
    .flatMap((box) => [box.top - GAP - height, box.bottom + GAP])
    .filter(fits)
    .toSorted((a, b) => Math.abs(a - toasts.top) - Math.abs(b - toasts.top))[0]
}

/** Where it is laid out: what slides in is elsewhere for a moment. */
function boxOf(element: HTMLElement): Box {
  const parent = element.offsetParent?.getBoundingClientRect()
  const left = (parent?.left ?? 0) + element.offsetLeft
  const top = (parent?.top ?? 0) + element.offsetTop
  return { left, top, right: left + element.offsetWidth, bottom: top + element.offsetHeight }
}

const PANELS = '.ui-dialog-panel, .ui-sheet, .ui-menu, .ui-popover'
/** An element with this attribute is never covered while there is room beside it. */
export const CLEAR_OF_TOASTS = 'data-clear-of-toasts'
const TOAST_ROOM = '--toast-room'

const watched = new Set<Element>()
let watcher: ResizeObserver | undefined
/** The dialog that makes room for toasts. */
let host: HTMLElement | undefined

/** Their content may come later, or change under the toasts. A toast that stepped aside has no size until it is back. */
function watch(elements: readonly Element[]): void {
  for (const element of watched)
    if (!elements.includes(element)) {
      watched.delete(element)
      watcher?.unobserve(element)
    }
  for (const element of elements)
    if (!watched.has(element)) {
      watched.add(element)
      watcher ??= new ResizeObserver(() => arrangeToasts())
      watcher.observe(element)
    }
}

const NOTICE_ROOM = '--notice-room'

/** A notice that stays would cover what others write: chats leave it room. Behind a dialog, where it is hidden, nothing moves. */
function leaveRoom(toasts: readonly HTMLElement[]): void {
  const { style } = document.documentElement
  const staying = toasts.filter((toast) => toast.matches('.patient'))
  if (staying.length === 0) style.removeProperty(NOTICE_ROOM)
  else if (staying.every((toast) => toast.checkVisibility()))
    style.setProperty(NOTICE_ROOM, `${boxOf(staying.at(-1)!).bottom - boxOf(staying[0]!).top + GAP}px`)
}

/** For what has such elements: toasts may have come before it, and may stay after it. */
export function useToastsAside(): void {
  useLayoutEffect(() => {
    arrangeToasts()
    return () => void setTimeout(arrangeToasts)
  }, [])
}

/** Puts the toasts where they cover nothing that the user may have to press. */
export function arrangeToasts(): void {
  const root = document.getElementById('toast-root')
  const all = [...(root?.querySelectorAll<HTMLElement>(':scope > .toast') ?? [])]
  const isShown = (toast: HTMLElement) => toast.checkVisibility() // some step aside
  const toasts = all.filter(isShown).toSorted((a, b) => a.offsetTop - b.offsetTop)
  root?.removeAttribute('style')
  leaveRoom(all)
  const [first, last] = [toasts[0], toasts.at(-1)]
  if (!root || !first || !last) {
    host?.style.removeProperty(TOAST_ROOM)
    host = undefined
    watch(all)
    return
  }
  const covered = document.querySelectorAll<HTMLElement>(
    `.ui-overlay :is(${PANELS}), [${CLEAR_OF_TOASTS}], .ui-urgent-layer > *`,
  )
  const obstacles = [...covered].filter((element) => !element.closest('[inert]'))
  const box = { ...boxOf(first), bottom: boxOf(last).bottom }
  const free = boxOf(root)
  const top = freeToastTop(box, obstacles.map(boxOf), free)
  const moveTo = (place: number) => {
    root.style.alignContent = 'start'
    root.style.paddingTop = `${place - free.top}px`
  }
  const full = top === undefined ? obstacles.findLast((element) => element.matches('.ui-dialog-panel')) : undefined
  if (host !== full) host?.style.removeProperty(TOAST_ROOM)
  host = full
  if (full) {
    // It fills the window: they stand between its content, which gives way, and its buttons.
    const height = box.bottom - box.top
    const actions = full.querySelector<HTMLElement>(':scope > .ui-dialog-actions')
    full.style.setProperty(TOAST_ROOM, `${height + 2 * GAP}px`)
    moveTo((actions ? boxOf(actions).top : boxOf(full).bottom) - GAP - height)
    const { left, right } = boxOf(full)
    const inset = right - left > root.offsetWidth ? GAP : 0
    root.style.right = `${Math.max(2 * GAP, innerWidth - right + inset)}px`
  } else if (top !== undefined && top !== box.top) moveTo(top)
  watch([root, ...all, ...obstacles])
}

import { isAuthor } from '@/core/session/sameMessage'
import { isSecondHalf } from '@/core/window/meantPresses'
import { isMotionOff, reducedMotion } from '@/look/canvas/motion'

const GLIDE_MS = 320
const FLASH = 'msg-flash'
const FLASH_MS = 1600

/** The row of a message. Ids are the senders' choice, so two people's messages may share one. */
function findMessageElement(id: string, author?: string): HTMLElement | undefined {
  const rows = [...document.querySelectorAll<HTMLElement>('[data-msg-id]')].filter((row) => row.dataset.msgId === id)
  const exactly = rows.find(({ dataset }) => dataset.msgFrom === author) // "Борис" and "борис" may sit side by side
  const byAuthor = author && rows.find(({ dataset }) => isAuthor(author, dataset.msgFrom, dataset.msgJid))
  return exactly ?? (byAuthor || rows[0])
}

/**
 * Scrolls until the row is in the middle, over one screen at most. The browser's own smooth scrolling would miss it:
 * rows get their true height only on the way, and each correction of that ends it.
 */
function glideTo(row: HTMLElement): void {
  const area = row.closest('.msgs-area')
  if (!area) return
  const height = area.clientHeight
  const distance = () => {
    const box = row.getBoundingClientRect()
    return box.top - area.getBoundingClientRect().top - Math.max(0, (height - box.height) / 2)
  }
  const way = isMotionOff() || reducedMotion().matches ? 0 : Math.max(-height, Math.min(height, distance()))
  const began = performance.now()
  // Whatever the user does meanwhile, such as going back to the end, must not be undone by the next step. The second half
  // of a double press does nothing.
  const gliding = new AbortController()
  const stop = (nativeEvent: Event) => {
    if (!isSecondHalf({ nativeEvent })) gliding.abort()
  }
  for (const input of ['pointerdown', 'wheel', 'keydown'])
    addEventListener(input, stop, { capture: true, passive: true, signal: gliding.signal })
  const step = (left: number) => {
    if (!row.isConnected || gliding.signal.aborted) return gliding.abort()
    area.scrollTop += distance() - way * left ** 3
    if (left > 0) requestAnimationFrame(() => step(Math.max(0, 1 - (performance.now() - began) / GLIDE_MS)))
    else gliding.abort()
  }
  step(1)
}

/** Brings a message to the middle of the view and lights it up. Nothing happens when it isn't drawn. */
export function jumpToMessage(id: string, author?: string): void {
  const row = findMessageElement(id, author)
  if (!row) return
  glideTo(row)
  row.classList.remove(FLASH)
  row.getBoundingClientRect() // without a layout in between the animation would not start anew
  row.classList.add(FLASH)
  setTimeout(() => row.classList.remove(FLASH), FLASH_MS)
}

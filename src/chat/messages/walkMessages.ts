import type { KeyboardEvent } from 'react'
import { leaveFocusTo } from '@/look/overlay/focusOrigin'

const ROW = '[data-msg-key]'

function neighbour(area: Element, row: Element, up: boolean): Element | undefined {
  const rows = [...area.querySelectorAll(ROW)]
  return rows[rows.indexOf(row) + (up ? -1 : 1)]
}

function lastInView(area: Element): Element | undefined {
  const { bottom } = area.getBoundingClientRect()
  return [...area.querySelectorAll(ROW)].findLast((row) => row.getBoundingClientRect().top <= bottom)
}

/** Messages go: whoever has no pointer goes on below them, or above where nothing is left below. */
export function leaveRows(keys: ReadonlySet<string>): void {
  const rows = [...document.querySelectorAll<HTMLElement>(ROW)]
  const stays = (row: HTMLElement) => !keys.has(row.dataset.msgKey!)
  let heir = rows.findLast(stays)
  for (const row of rows.toReversed())
    if (stays(row)) heir = row
    else if (heir) leaveFocusTo(heir, row)
}

/** From the empty field up to the newest message. Whether there is one. */
export function enterMessages(): boolean {
  const newest = [...document.querySelectorAll<HTMLElement>(`[role="log"] ${ROW}`)].at(-1)
  newest?.focus()
  return newest !== undefined
}

/** Whoever writes reads back without leaving the field, unless his text is a long one itself. */
export function pageMessages(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget: field } = event
  if ((key !== 'PageUp' && key !== 'PageDown') || field.scrollHeight > field.clientHeight) return
  event.preventDefault()
  const area = field.closest('.composer')?.parentElement?.querySelector('[role="log"]')
  area?.scrollBy({ top: area.clientHeight * (key === 'PageUp' ? -0.9 : 0.9) })
}

/** Each text of a group may have one of them: Tab finds them only from their own row on, until it leaves that. */
function openRow(row: HTMLElement): void {
  const inside = row.querySelectorAll<HTMLElement>('.msg-quote, .msg-readers-button')
  const setStops = (tabIndex: number) => inside.forEach((element) => (element.tabIndex = tabIndex))
  const onLeave = ({ relatedTarget }: FocusEvent) => {
    if (relatedTarget instanceof Node && row.contains(relatedTarget)) return
    setStops(-1)
    row.removeEventListener('focusout', onLeave)
  }
  setStops(0)
  row.addEventListener('focusout', onLeave)
}

/** Messages without a mouse: the arrows walk from one to the next, Enter opens its menu, Space is a tap, Tab goes in. */
export function walkMessages(event: KeyboardEvent<HTMLElement>): void {
  const { target, currentTarget: area, key, shiftKey } = event
  if (!(target instanceof HTMLElement) || (target !== area && !target.matches(ROW))) return
  const row = target === area ? undefined : target
  if (key === 'ArrowUp' || key === 'ArrowDown') {
    const next = row ? neighbour(area, row, key === 'ArrowUp') : lastInView(area)
    if (!(next instanceof HTMLElement)) return
    event.preventDefault()
    next.focus()
  } else if (key === 'Tab' && !shiftKey && row) {
    openRow(row)
    const quote = row.querySelector<HTMLElement>('.msg-quote')
    if (!quote) return
    event.preventDefault()
    quote.focus()
  } else if (key === ' ' && row) {
    event.preventDefault()
    row.click()
  } else if (key === 'Enter' && row) {
    event.preventDefault()
    const { left, bottom } = (row.querySelector('.msg-bubble') ?? row).getBoundingClientRect()
    row.dispatchEvent(
      new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX: left, clientY: bottom }),
    )
  }
}

import type { KeyboardEvent } from 'react'
import { isEnabled } from '@/look/menu/keyboard'

const ROW_HEIGHT = 46

/** Where a key leads among `count` rows from `index`, which is −1 above them; nowhere for other keys. */
export function listKeyTarget(key: string, index: number, count: number, listHeight: number): number | undefined {
  const page = Math.max(1, Math.floor(listHeight / ROW_HEIGHT) - 1)
  const steps: Record<string, number> = {
    ArrowDown: index + 1,
    ArrowUp: index - 1,
    PageDown: index + page,
    PageUp: index - page,
    Home: 0,
    End: count - 1,
  }
  const target = steps[key]
  return target === undefined ? undefined : Math.min(Math.max(target, 0), count - 1)
}

/** Moves the focus through the rows of a list; a list without any takes it itself. */
export function walkList(event: KeyboardEvent, list: HTMLElement): void {
  const rows = [...list.querySelectorAll<HTMLElement>('button, input')].filter(isEnabled)
  const index = rows.findIndex((row) => row === document.activeElement)
  const target = listKeyTarget(event.key, index, rows.length, list.clientHeight)
  if (target === undefined) return
  event.preventDefault()
  const row = rows[target] ?? list
  row.focus({ preventScroll: true })
  row.scrollIntoView({ block: 'nearest' })
}

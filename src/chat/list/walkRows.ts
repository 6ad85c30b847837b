import type { KeyboardEvent } from 'react'

/** From a search field on, the arrows walk through what was found. `rows` is their selector. */
export function walkRows(event: KeyboardEvent<HTMLElement>, rows: string): void {
  if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(`input[type="search"], ${rows}`)]
  const at = stops.findIndex((stop) => stop === event.target)
  if (at < 0) return
  event.preventDefault()
  stops[at + (event.key === 'ArrowDown' ? 1 : -1)]?.focus()
}

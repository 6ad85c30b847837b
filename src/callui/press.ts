import type { KeyboardEvent } from 'react'

/** Makes a picture a button, for the keyboard too. */
export const pressable = (label: string | undefined, expanded: boolean | undefined, onTap: () => void) => ({
  role: 'button',
  tabIndex: 0,
  title: label,
  'aria-label': label,
  'aria-expanded': expanded,
  onClick: onTap,
  onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    onTap()
  },
})

import type { ComponentProps } from 'react'

/** A small round button that filters or marks, such as a folder of chats. */
export function Chip({ selected, className = '', ...rest }: ComponentProps<'button'> & { selected?: boolean }) {
  return <button type="button" aria-pressed={selected} {...rest} className={`ui-chip ${className}`.trimEnd()} />
}

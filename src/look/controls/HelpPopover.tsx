import { type ReactNode, useRef, useState } from 'react'
import { Popover } from './Popover'

/** A "?" that explains what stands beside it. */
export function HelpPopover({ title = 'Подробнее', children }: { title?: string; children: ReactNode }) {
  const [open, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  return (
    <>
      <button
        ref={button}
        type="button"
        className="ui-icon-button"
        title={title}
        aria-label={title}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <span className="ui-help-mark">?</span>
      </button>
      {open && (
        <Popover anchor={button} label={title} onClose={() => setOpen(false)}>
          <div className="ui-help">{children}</div>
        </Popover>
      )}
    </>
  )
}

import { type ReactNode, useRef, useState } from 'react'
import { SUPPORT_CHAT_URL } from '@/core/deployment'
import { Button } from './Button'
import { Popover } from './Popover'

type HelpPopoverProps = {
  title?: string
  /** Offers the people who answer questions, too. */
  support?: boolean
  children: ReactNode
}

/** A "?" that explains what stands beside it. */
export function HelpPopover({ title = 'Подробнее', support, children }: HelpPopoverProps) {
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
          <div className="ui-help">
            {children}
            {support && (
              <Button small icon="telegram" onClick={() => window.open(SUPPORT_CHAT_URL, '_blank', 'noopener')}>
                Поддержка в Telegram
              </Button>
            )}
          </div>
        </Popover>
      )}
    </>
  )
}

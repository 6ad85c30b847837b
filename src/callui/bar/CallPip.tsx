import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { useCallPipDock } from '@/callui/bar/callPipDocks'
import './bar.css'

interface CallPipProps {
  /** How the call stands. */
  title: string
  /** With whom. */
  name: string
  warning?: boolean
  /** Its buttons. */
  children: ReactNode
}

/** The bar of a call that goes on beside everything else: in the open chat, or else over the window. */
export function CallPip({ title, name, warning, children }: CallPipProps) {
  const dock = useCallPipDock()
  const bar = (
    <div className={`call-pip${dock ? ' call-pip-docked' : ''}`}>
      <div className="call-pip-info">
        <i />
        <span role="status" className={warning ? 'call-pip-warning' : undefined} title={title}>
          {title}
        </span>
        <small title={name}>
          <bdi>{name}</bdi>
        </small>
      </div>
      {children}
    </div>
  )
  return dock ? createPortal(bar, dock) : bar
}

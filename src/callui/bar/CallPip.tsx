import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { useCallPipDock } from '@/callui/bar/callPipDocks'
import './bar.css'

/** The bar of a call that goes on beside everything else: in the open chat, or else over the window. */
export function CallPip({ children }: { children: ReactNode }) {
  const dock = useCallPipDock()
  const bar = <div className={`call-pip${dock ? ' call-pip-docked' : ''}`}>{children}</div>
  return dock ? createPortal(bar, dock) : bar
}

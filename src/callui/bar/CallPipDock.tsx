import { useCallback, useState } from 'react'
import { setCallPipDock } from '@/callui/bar/callPipDocks'
import './bar.css'

/** The place in the open chat that a call shrinks to. */
export function CallPipDock() {
  const [token] = useState(() => Symbol('dock'))
  const attach = useCallback((element: HTMLElement | null) => setCallPipDock(token, element), [token])
  return <div ref={attach} className="call-dock" />
}

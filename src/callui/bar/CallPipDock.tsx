import { useCallback, useState } from 'react'
import { setCallPipDock } from '@/callui/bar/callPipDocks'
import './bar.css'

/** A place that a call shrinks to, as in the open chat. `first`: also while newer ones are there. */
export function CallPipDock({ first = false }: { first?: boolean }) {
  const [token] = useState(() => Symbol('dock'))
  const attach = useCallback((element: HTMLElement | null) => setCallPipDock(token, element, first), [token, first])
  return <div ref={attach} className="call-dock" />
}

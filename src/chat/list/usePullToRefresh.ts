import { type TouchEvent, useRef, useState } from 'react'
import { hapticLight } from '@/core/mobile/haptics'
import { probeXmppAfterResume } from '@/xmpp/session/keepalive'

/** How far below its start a finger lets go to refresh, in px. */
const ARMED_AFTER = 70

/** Pulling the list down at its top asks the server for a sign of life, which brings what was missed. */
export function usePullToRefresh() {
  const start = useRef<number>(undefined)
  const [armed, setArmed] = useState(false)
  const release = (refresh: boolean) => {
    start.current = undefined
    if (armed && refresh) {
      hapticLight()
      probeXmppAfterResume()
    }
    setArmed(false)
  }
  const handlers = {
    onTouchStart(event: TouchEvent<HTMLElement>) {
      start.current = event.currentTarget.scrollTop <= 0 ? event.touches[0]?.clientY : undefined
    },
    onTouchMove(event: TouchEvent<HTMLElement>) {
      if (start.current === undefined) return
      const pulled = (event.touches[0]?.clientY ?? 0) - start.current
      setArmed(pulled > ARMED_AFTER && event.currentTarget.scrollTop <= 0)
    },
    onTouchEnd: () => release(true),
    onTouchCancel: () => release(false),
  }
  return { armed, handlers }
}

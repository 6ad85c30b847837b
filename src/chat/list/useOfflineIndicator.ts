import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { ConnectionState } from '@/core/session/sessionState'
import { useSession } from '@/core/session/sessionStore'

/** How long the session may be away before it is worth a word, in ms: the first connection takes longer. */
const GRACE_AFTER_ONLINE = 8000
const GRACE_AT_START = 20_000

function watchNetwork(changed: () => void): () => void {
  addEventListener('online', changed)
  addEventListener('offline', changed)
  return () => {
    removeEventListener('online', changed)
    removeEventListener('offline', changed)
  }
}

/** False as soon as the browser knows that nothing leads out; the session notices later. */
const useNetwork = (): boolean => useSyncExternalStore(watchNetwork, () => navigator.onLine !== false)

/** The session's state, but offline at once when there is no network. */
export function useConnection(): ConnectionState {
  const conn = useSession((session) => session.conn)
  return useNetwork() ? conn : 'offline'
}

/** Whether a lost connection is to be reported: at once without a network, else when it doesn't come back soon. */
export function useOfflineIndicator(conn: ConnectionState): boolean {
  const hasNetwork = useNetwork()
  const online = conn === 'online'
  const wasOnline = useRef(false)
  const [due, setDue] = useState(false)
  useEffect(() => {
    if (online) {
      wasOnline.current = true
      return
    }
    const timer = setTimeout(() => setDue(true), wasOnline.current ? GRACE_AFTER_ONLINE : GRACE_AT_START)
    return () => {
      clearTimeout(timer)
      setDue(false)
    }
  }, [online])
  return !hasNetwork || (!online && due)
}

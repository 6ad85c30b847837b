/*
 * Carries what the session, the browser and the shell's updater report into the status store.
 * Connection values are pushed on each change of them, while updater states arrive through a
 * subscription plus one question for the current state. Unmounting ends the subscriptions and any
 * running countdown.
 */
import { useEffect, useLayoutEffect, useState } from 'react'
import { useGuestMode } from '@/core/account/guestMode'
import { log } from '@/core/log/logger'
import { platformBridge } from '@/core/platform/bridgeTypes'
import type { ConnectionState } from '@/core/session/sessionState'
import { useSession } from '@/core/session/sessionStore'
import { cancelUpdateCountdown, onBridgeUpdateState } from '@/settings/status/installCountdown'
import { useStatusStore } from '@/settings/status/statusStore'
import { readUpdateState } from '@/settings/status/updateView'
import { startWebUpdatePolling } from '@/settings/updates/webUpdatePolling'

/** What the device says of its network; null when it says nothing. */
function readDeviceOnline(): boolean | null {
  // The DOM types promise a boolean; the cast makes room for a runtime that gives none.
  const { onLine } = navigator as { onLine?: unknown }
  return typeof onLine === 'boolean' ? onLine : null
}

function useDeviceOnline(): boolean | null {
  const [online, setOnline] = useState(readDeviceOnline)
  useEffect(() => {
    const read = () => setOnline(readDeviceOnline())
    // Focus and visibility trigger a fresh reading too, in case the network changed without its
    // event being handled.
    const events = ['online', 'offline', 'focus']
    for (const event of events) window.addEventListener(event, read)
    document.addEventListener('visibilitychange', read)
    return () => {
      for (const event of events) window.removeEventListener(event, read)
      document.removeEventListener('visibilitychange', read)
    }
  }, [])
  return online
}

function followUpdater(): (() => void) | undefined {
  const bridge = platformBridge()
  if (!bridge?.onUpdateState) return undefined
  const take = (value: unknown) => {
    const state = readUpdateState(value)
    if (state) onBridgeUpdateState(state)
  }
  // Unsubscribing can't recall the question already asked, so this flag drops an answer that comes
  // after the cleanup.
  let followed = true
  // A bridge without updateGetState yields undefined here, which readUpdateState turns into null
  // and `take` ignores.
  Promise.resolve(bridge.updateGetState?.()).then(
    (state) => followed && take(state),
    (error: unknown) => log.warn('app', 'update state is unknown', error),
  )
  const stop = bridge.onUpdateState(take)
  return () => {
    followed = false
    stop()
  }
}

/** Feeds the status store for as long as the main window shows. `netDown`: the session has been away for a while. */
export function useStatusWiring(conn: ConnectionState, netDown: boolean, sessionError: string | null): void {
  const signedIn = useSession(({ jid }) => Boolean(jid))
  const guest = useGuestMode()
  const deviceOnline = useDeviceOnline()
  // A guest never expects a connection. For others "connecting" is enough, before any jid is
  // known.
  const connectionExpected = !guest && (signedIn || (conn !== 'idle' && conn !== 'offline'))
  // A layout effect, so the store is up to date before the browser paints.
  useLayoutEffect(
    () => useStatusStore.getState().setNet(conn, netDown, sessionError, { deviceOnline, connectionExpected }),
    [conn, netDown, sessionError, deviceOnline, connectionExpected],
  )
  useEffect(followUpdater, [])
  useEffect(startWebUpdatePolling, [])
  // Does nothing on mount; the returned function is the cleanup.
  useEffect(() => cancelUpdateCountdown, [])
}

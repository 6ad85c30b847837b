import { onAppResume } from '@/core/platform/appResume'
import type { ConnectionState } from '@/core/session/sessionState'
import { useSession } from '@/core/session/sessionStore'
import { kickReconnect } from '@/xmpp/session/connect'
import { probeXmppAfterResume } from '@/xmpp/session/keepalive'

const KICK_GAP_MS = 10_000

interface Situation {
  jid: string | null
  conn: ConnectionState
  /** The session was online since the sign-in. */
  wasOnline: boolean
  now: number
  lastKick: number
}

/** Whether a lost session should try again at once instead of waiting out its pause. */
export function shouldKickReconnect({ jid, conn, wasOnline, now, lastKick }: Situation): boolean {
  const lost = conn === 'reconnecting' || conn === 'offline' || (conn === 'error' && wasOnline)
  return Boolean(jid) && lost && now - lastKick >= KICK_GAP_MS
}

/** The program is back: a connection that died meanwhile is found and replaced now. */
export function reviveConnection(): void {
  let wasOnline = useSession.getState().conn === 'online'
  let lastKick = -Infinity
  useSession.subscribe(({ jid, conn }) => {
    wasOnline = Boolean(jid) && (wasOnline || conn === 'online')
  })
  const comeBack = (source: 'visible' | 'resume') => {
    const { jid, conn } = useSession.getState()
    const now = Date.now()
    if (jid && conn === 'online') probeXmppAfterResume()
    else if (shouldKickReconnect({ jid, conn, wasOnline, now, lastKick })) {
      lastKick = now
      kickReconnect(source)
    }
  }
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') comeBack('visible')
  })
  onAppResume(() => comeBack('resume'))
}

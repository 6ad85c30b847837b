import { log } from '@/core/log/logger'
import { type ConnectionState } from '@/core/session/sessionState'
import { useSession } from '@/core/session/sessionStore'
import {
  clearReconnectTimer,
  getLastLogin,
  isIntentionalStop,
  mayReconnect,
  resetReconnectAttempts,
  scheduleReconnect,
} from '@/xmpp/client/sessionRuntime'
import { stopXmppPing } from '@/xmpp/session/keepalive'
import { type Login, openXmppSession } from '@/xmpp/session/openSession'
import { stopXmppClient } from '@/xmpp/session/stopClient'

let connectsInFlight = 0
let deferredKick = false
let pushWakeBusy = false

/**
 * Signs in, and stays signed in: from here on the session reconnects by itself. True when it is online; false when
 * another sign-in or a logout took over. Rejects with an error whose message the user may read.
 */
export async function connectXmpp(login: Login): Promise<boolean> {
  connectsInFlight++
  try {
    return await openXmppSession(login, { schedule: () => scheduleReconnect(connectXmpp), kick: kickReconnect })
  } finally {
    connectsInFlight--
    if (connectsInFlight === 0 && deferredKick) {
      deferredKick = false
      kickReconnect('after connect')
    }
  }
}

export function decideReconnect(state: {
  intentionalStop: boolean
  hasLogin: boolean
  inFlight: number
  conn: ConnectionState
}): 'skip' | 'defer' | 'run' {
  if (state.intentionalStop || !state.hasLogin || state.conn === 'online') return 'skip'
  return state.inFlight > 0 ? 'defer' : 'run'
}

/** The connection may work again: reconnects soon, without waiting out a long pause. */
export function kickReconnect(reason = 'kick'): void {
  const decision = decideReconnect({
    intentionalStop: isIntentionalStop(),
    hasLogin: getLastLogin() !== null,
    inFlight: connectsInFlight,
    conn: useSession.getState().conn,
  })
  if (decision === 'skip') return
  deferredKick = decision === 'defer'
  if (deferredKick) {
    log.info('xmpp', `${reason} – вход уже идёт, повтор после него`)
    return
  }
  log.info('xmpp', `${reason} - kick reconnect`)
  clearReconnectTimer()
  resetReconnectAttempts()
  scheduleReconnect(connectXmpp)
}

/**
 * A push came because something waits on the server. If the connection seems to be online and didn't bring it, it is
 * dead.
 */
export async function wakeFromPush(): Promise<void> {
  if (!mayReconnect() || connectsInFlight > 0) return
  if (useSession.getState().conn !== 'online') return kickReconnect('push')
  if (pushWakeBusy) return
  pushWakeBusy = true
  try {
    stopXmppPing()
    await stopXmppClient()
    if (!mayReconnect()) return
    useSession.getState().setReconnecting()
    kickReconnect('push')
  } finally {
    pushWakeBusy = false
  }
}

declare global {
  interface Window {
    /** Called by the native shells when a push arrives. */
    __tremzorPushWake?: () => void
  }
}

export function installPushWake(): void {
  window.__tremzorPushWake = () => void wakeFromPush()
}

import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'

export interface DeviceSession {
  /** The full address of this device. */
  local: string | null
  socket: XmppClient | null
  /** Throws when the login or the connection is another one by now. */
  check: () => void
}

/** For steps that may only go on over the connection on which they began. */
export function deviceSession(changed = 'Сеанс сменился'): DeviceSession {
  const local = getLocalJid()
  const socket = getXmpp()
  const check = () => {
    if (getLocalJid() !== local || getXmpp() !== socket) throw new Error(changed)
  }
  return { local, socket, check }
}

import { captureSession, type SameConnection } from '@/xmpp/client/captureSession'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

export interface DeviceSession {
  /** The full address of this device. */
  local: string | null
  socket: XmppClient | null
  sameConnection: SameConnection
  /** Throws when the login or the connection is another one by now. */
  check: () => void
}

/** For steps that may only go on over the connection on which they began. */
export function deviceSession(changed = 'Сеанс сменился'): DeviceSession {
  const { client: socket, sameConnection } = captureSession()
  const check = () => {
    if (!sameConnection()) throw new Error(changed)
  }
  return { local: getLocalJid(), socket, sameConnection, check }
}

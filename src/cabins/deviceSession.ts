import { captureSession, LINE_BROKE, type SameConnection } from '@/xmpp/client/captureSession'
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

/**
 * For steps that may only go on over the connection on which they began.
 * @param changed what `check` says to somebody else
 * @param broken what it says when only the connection broke
 */
export function deviceSession(changed = 'Сеанс сменился', broken = LINE_BROKE): DeviceSession {
  const { client: socket, sameAccount, sameConnection } = captureSession()
  const check = () => {
    if (!sameConnection()) throw new Error(sameAccount() ? broken : changed)
  }
  return { local: getLocalJid(), socket, sameConnection, check }
}

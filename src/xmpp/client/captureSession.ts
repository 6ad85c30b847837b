import { accountGeneration } from '@/core/account/accountReset'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/**
 * The login and connection of this moment, for whatever waits. What was asked over the connection goes on while
 * `isCurrent`. A text that came in goes on while `sameAccount`: a reconnect must not lose it.
 */
export function captureSession() {
  const client = getXmpp()
  const account = bareJid(useSession.getState().jid)
  const generation = accountGeneration()
  const sameAccount = () => accountGeneration() === generation && bareJid(useSession.getState().jid) === account
  return { client, account, sameAccount, isCurrent: () => sameAccount() && getXmpp() === client }
}

import { accountGeneration } from '@/core/account/accountReset'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/** Exists only for the compiler: it keeps the two questions apart, so that a field for one refuses the other. */
declare const until: unique symbol
/** Until somebody else signs in. For what came in, what must be kept, and what goes on without the server. */
export type SameAccount = (() => boolean) & { [until]?: 'sign-out' }
/** Until the connection breaks, for a second too. Only for an answer that comes over it. */
export type SameConnection = (() => boolean) & { [until]?: 'break' }

/** The error text of whatever failed because the connection was lost. */
export const LINE_BROKE = 'Связь прервалась. Попробуйте ещё раз.'

interface CapturedSession {
  client: XmppClient | null
  account: string
  sameAccount: SameAccount
  sameConnection: SameConnection
}

/** Captures the current login and connection before a wait. Afterwards, the caller asks one of the two questions. */
export function captureSession(): CapturedSession {
  const client = getXmpp()
  const account = bareJid(useSession.getState().jid)
  const generation = accountGeneration()
  const sameAccount = () => accountGeneration() === generation && bareJid(useSession.getState().jid) === account
  return { client, account, sameAccount, sameConnection: () => sameAccount() && getXmpp() === client }
}

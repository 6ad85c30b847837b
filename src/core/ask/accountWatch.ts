import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'

/** Calls back when another account signs in or this one leaves: its open questions are void then. */
export function onAccountChange(changed: () => void): () => void {
  const account = bareJid(useSession.getState().jid)
  return useSession.subscribe(({ jid }) => {
    if (bareJid(jid) !== account) changed()
  })
}

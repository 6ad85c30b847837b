import { useGuestMode } from '@/core/account/guestMode'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'

/** Whether this is still the account that is signed in. */
export const isLinkAccount = (owner: string): boolean =>
  !useGuestMode.getState() && bareJid(useSession.getState().jid) === owner

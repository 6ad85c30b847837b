import { accountReset, nextAccountGeneration } from '@/core/account/accountReset'
import { forgetAccountValues } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { log } from '@/core/log/logger'
import { bareJid } from '@/core/jid'
import { beforeNow } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import { loadArchiveSyncPoint } from '@/xmpp/archive/syncPoint'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'
import { hangUpSilently, leaveCabinCall, link, stopCabinScreenShare } from '@/xmpp/ports'

/** The account whose contacts and messages are in the session store, also while nobody is signed in. */
let storeAccount: string | null = null

export const getStoreAccount = (): string | null => storeAccount

/** Called before the account is shown, so that its unread counts come with it. */
export function noteStoreAccount(jid: string): void {
  storeAccount = bareJid(jid)
  const { readAs, get, patch } = useChatPrefs.getState()
  readAs(storeAccount)
  // Earlier versions didn't note it: they had dealt with all up to there.
  if (get(storeAccount).since === undefined)
    patch(storeAccount, { since: loadArchiveSyncPoint(storeAccount).lastTs ?? beforeNow() })
}

/** Clears everything that is bound to the account. */
export function resetAccountState(): void {
  nextAccountGeneration()
  for (const forget of [link.retireAccount, ...accountReset, forgetAccountValues]) {
    try {
      forget()
    } catch (error) {
      log.error('xmpp', 'account state was not forgotten', error)
    }
  }
}

/** Called while keys and connection still work: otherwise the others would wait for somebody who is gone. */
export async function leaveAllCalls(): Promise<void> {
  await Promise.allSettled([hangUpSilently(), stopCabinScreenShare(), leaveCabinCall()])
}

/** Empties the session store: the next account must find nothing of this one. */
export function resetSessionStore(): void {
  setLocalJid(null)
  useSession.getState().reset()
  storeAccount = null
}

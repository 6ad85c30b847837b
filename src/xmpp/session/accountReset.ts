import { accountReset, nextAccountGeneration } from '@/core/account/accountReset'
import { forgetAccountValues } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { log } from '@/core/log/logger'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'
import { hangUpSilently, leaveCabinCall, link, stopCabinScreenShare } from '@/xmpp/ports'

/** Whose contacts and messages the session store holds, also while no one is signed in. */
let storeAccount: string | null = null

export const getStoreAccount = (): string | null => storeAccount

/** Before the account shows: its chats come with what is unread. */
export function noteStoreAccount(jid: string): void {
  storeAccount = bareJid(jid)
  useChatPrefs.getState().readAs(storeAccount)
}

/** Everything bound to the account forgets it. */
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

/** While the keys are still open and the line stands: the others would wait for a voice that is gone. */
export async function leaveAllCalls(): Promise<void> {
  await Promise.allSettled([hangUpSilently(), stopCabinScreenShare(), leaveCabinCall()])
}

/** The next account must find nothing of this one. */
export function resetSessionStore(): void {
  setLocalJid(null)
  useSession.getState().reset()
  storeAccount = null
}

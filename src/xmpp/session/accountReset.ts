import { log } from '@/core/log/logger'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'
import { accountReset, hangUpSilently, leaveCabinCall, stopCabinScreenShare } from '@/xmpp/ports'

let accountResetGeneration = 0
/** Whose contacts and messages the session store holds, also while no one is signed in. */
let storeAccount: string | null = null

/** Work begun for an account compares it after each wait, and drops its result when it moved. */
export const accountGeneration = (): number => accountResetGeneration

export const getStoreAccount = (): string | null => storeAccount
export function noteStoreAccount(jid: string): void {
  storeAccount = bareJid(jid)
}

/** Everything bound to the account forgets it. */
export function resetAccountState(): void {
  accountResetGeneration++
  for (const [part, forget] of Object.entries(accountReset)) {
    try {
      forget()
    } catch (error) {
      log.error('xmpp', 'account state was not forgotten', { part, error })
    }
  }
}

export async function leaveAllCalls(): Promise<void> {
  hangUpSilently()
  await Promise.allSettled([stopCabinScreenShare(), leaveCabinCall()])
}

/** The next account must find nothing of this one. */
export function resetSessionStore(): void {
  setLocalJid(null)
  useSession.getState().reset()
  storeAccount = null
}

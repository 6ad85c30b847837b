import { signOutSteps } from '@/core/account/accountReset'
import { setSkipAutoLogin } from '@/core/account/autoLoginFlag'
import { loadProfile, saveAccount } from '@/core/account/savedAccount'
import { noteTabAccount } from '@/core/account/tabAccount'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import { onOtherTab, tellOtherTabs } from '@/core/tabChannel'
import { getLastLogin, type LastLogin, setIntentionalStop, setLastLogin } from '@/xmpp/client/sessionRuntime'
import { flushLocalHistoryNow } from '@/xmpp/history/localHistory'
import { clearQueuedText } from '@/xmpp/outbox/textOutbox'
import { encryption, link, spaceHead, stopAndroidKeepAlive } from '@/xmpp/ports'
import { leaveAllCalls, resetAccountState, resetSessionStore } from '@/xmpp/session/accountReset'
import { endpointSelector } from '@/xmpp/session/endpointSelector'
import { stopXmppPing } from '@/xmpp/session/keepalive'
import { isLatestGeneration, nextSessionGeneration } from '@/xmpp/session/liveSession'
import { accountJidOf } from '@/xmpp/session/loginFailure'
import { stopXmppClient } from '@/xmpp/session/stopClient'

/** Runs a step and ignores its failure, which must not keep the user signed in. */
async function attempt(step: () => unknown): Promise<void> {
  try {
    await step()
  } catch (error) {
    log.warn('xmpp', 'logout step failed', error)
  }
}

/** Ends the session for good and clears everything that belonged to its account. */
export async function disconnectXmpp(): Promise<void> {
  log.info('xmpp', 'disconnectXmpp')
  setIntentionalStop(true)
  const generation = nextSessionGeneration()
  endpointSelector.reset()
  stopXmppPing()
  await leaveAllCalls()
  encryption.pauseAutomaticRepair({ forget: true })
  resetAccountState()
  await stopXmppClient()
  await flushLocalHistoryNow() // otherwise the last changes to messages would be lost
  if (isLatestGeneration(generation)) resetSessionStore() // otherwise the store belongs to the next session already
}

function failQueuedTexts(): void {
  for (const { id } of clearQueuedText())
    useSession.getState().patchOwnMessage(id, { receipt: 'failed', sendError: 'Не отправилось до выхода из аккаунта' })
}

/** The saved account may be that of somebody else, who is signed in in another tab. */
async function switchAutoLoginOff({ user, domain }: LastLogin): Promise<void> {
  try {
    const { account } = await loadProfile()
    if (!account || accountJidOf(account.user, account.domain || domain) !== accountJidOf(user, domain)) return
    await saveAccount({ ...account, autoLogin: false })
    log.info('xmpp', 'logout: autoLogin disabled in profile')
  } catch (error) {
    log.warn('xmpp', 'logout profile update failed', error)
  }
}

/** Who is signed in here, or about to be. */
function ownAccount(): string {
  const login = getLastLogin()
  return login ? accountJidOf(login.user, login.domain) : ''
}

/** Phones stop the tabs that nobody sees. */
const SLEPT_MS = 30_000

/**
 * Whoever leaves this computer leaves it in all tabs: the next one would find his chats and get his news. A tab that
 * slept loads anew instead: he may have come back meanwhile, and what he wrote since must still leave.
 */
export const followSignOuts = (): (() => void) =>
  onOtherTab((news, account, saidAt = Date.now()) => {
    if (news !== 'signed-out' || account !== ownAccount()) return
    if (Date.now() - saidAt > SLEPT_MS) location.reload()
    else void signOut()
  })

/** The user signs out. The login form then opens filled, and waits. */
export async function logoutXmpp(): Promise<void> {
  if (ownAccount()) tellOtherTabs('signed-out', ownAccount())
  await signOut()
}

async function signOut(): Promise<void> {
  const login = getLastLogin()
  noteTabAccount(null)
  link.retireAccount()
  setIntentionalStop(true)
  nextSessionGeneration()
  endpointSelector.reset()
  spaceHead.forgetMasterPassword()
  setSkipAutoLogin(true)
  stopXmppPing()
  setLastLogin(null)
  await attempt(failQueuedTexts)
  if (login) await switchAutoLoginOff(login)
  for (const step of signOutSteps) await attempt(step)
  await disconnectXmpp()
  await attempt(() => stopAndroidKeepAlive())
  log.info('xmpp', 'logout complete - stay on login form')
}

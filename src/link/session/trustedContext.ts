import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { findUsableGrant, isPairedDevice, subscribeTrustedAccess } from '@/link/grants/trustedGrants'
import { isDeniedContact } from '@/link/session/deniedContacts'
import { endLinkSession } from '@/link/session/endSession'
import { isRosterPerson, linkOwner, ownNumber } from '@/link/session/linkAccount'
import { type LinkTrustedContext, whileSessionRuns, work } from '@/link/session/sessionWork'

/** Longer timers fire at once. */
const LONGEST_TIMER_MS = 2_000_000_000

/** Whether the session may go on: account, contact, pair and grant are still those that it began with. */
export function isTrustedContextValid(context: LinkTrustedContext | null): context is LinkTrustedContext {
  if (!context || context !== work.trusted) return false
  const { owner, hostDevice, peer, device, grant } = context
  const number = ownNumber()
  if (owner !== linkOwner() || !number || !isRosterPerson(peer) || !isPairedDevice(owner, number, peer, device))
    return false
  if (!grant) return true
  if (number !== hostDevice || isDeniedContact(peer)) return false
  return findUsableGrant(owner, hostDevice, peer, device)?.id === grant.id
}

/** Ends the session as soon as its grant doesn't hold any more. Between the notices of a change it holds. */
export function watchTrustedContext(context: LinkTrustedContext): void {
  const check = () => {
    if (context !== work.trusted || isTrustedContextValid(context)) return
    endLinkSession()
    showToast('Доверенный доступ закончился.')
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  const awaitExpiry = (expiresAt: number) => {
    const left = expiresAt - Date.now()
    timer = setTimeout(() => (left > LONGEST_TIMER_MS ? awaitExpiry(expiresAt) : check()), clampTimer(left))
  }
  const stops = [
    subscribeTrustedAccess(check),
    useSettings.subscribe(({ linkDeny }, before) => linkDeny !== before.linkDeny && check()),
    useSession.subscribe(({ jid, contacts }, before) => {
      if (jid !== before.jid || contacts !== before.contacts) check()
    }),
  ]
  whileSessionRuns('trusted', () => {
    clearTimeout(timer)
    for (const stop of stops) stop()
  })
  if (context.grant) awaitExpiry(context.grant.expiresAt)
}

const clampTimer = (ms: number) => Math.min(Math.max(ms, 0), LONGEST_TIMER_MS)

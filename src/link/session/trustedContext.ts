import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { findUsableGrant, isPairedDevice, subscribeTrustedAccess } from '@/link/grants/trustedGrants'
import { isDeniedContact } from '@/link/session/deniedContacts'
import { endLinkSession } from '@/link/session/endSession'
import { isRosterPerson, linkOwner, ownNumber } from '@/link/session/linkAccount'
import { type LinkTrustedContext, whileSessionRuns, work } from '@/link/session/sessionWork'

/** A timer knows nothing of a clock that was set, or of the computer's sleep. */
const LOOK_EVERY_MS = 60_000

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
    const look = () => {
      check()
      if (context === work.trusted) awaitExpiry(expiresAt)
    }
    timer = setTimeout(look, Math.min(Math.max(expiresAt - Date.now(), 0), LOOK_EVERY_MS))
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

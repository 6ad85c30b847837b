import { isRosterContact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { usableLinkClient } from '@/link/frames/usableClient'
import { isDeniedContact } from '@/link/session/deniedContacts'
import { ownCardOpen, ownNumber, pairWith } from '@/link/session/linkAccount'
import { sendFromHere } from '@/link/session/send'

/** The sid of cards that nobody asked for. */
export const ANNOUNCED = 'cardannounce'
const ANNOUNCE_PAUSE_MS = 5000

let announcedAt = -Infinity

/** Tells the paired contacts what this device is; at most every 5 s unless forced. */
export function announceLinkCard(force: boolean): Promise<void> {
  const now = Date.now()
  if (!usableLinkClient() || (!force && now - announcedAt < ANNOUNCE_PAUSE_MS)) return Promise.resolve()
  announcedAt = now
  if (!ownNumber()) return Promise.resolve()
  const people = useSession.getState().contacts.filter((contact) => isRosterContact(contact))
  for (const { jid } of people)
    if (!isDeniedContact(jid) && pairWith(jid)) sendFromHere(jid, 'card', ANNOUNCED, { open: ownCardOpen() })
  return Promise.resolve()
}

/** The next one goes out at once. */
export function forgetAnnouncement(): void {
  announcedAt = -Infinity
}

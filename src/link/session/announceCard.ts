import { usableLinkClient } from '@/link/frames/usableClient'
import { isDeniedContact } from '@/link/session/deniedContacts'
import { linkedContacts, ownCardOpen, ownNumber } from '@/link/session/linkAccount'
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
  const card = { open: ownCardOpen() }
  for (const { jid } of linkedContacts()) if (!isDeniedContact(jid)) sendFromHere(jid, 'card', ANNOUNCED, card)
  return Promise.resolve()
}

/** The next one goes out at once. */
export function forgetAnnouncement(): void {
  announcedAt = -Infinity
}

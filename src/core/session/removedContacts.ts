import { bareJid, conversationKey } from '@/core/jid'
import type { Contact } from '@/core/session/contact'

const MAX_CONTACTS = 500
/** People whose chats were removed in this run, by account: when they write again they come back under their names. */
const removed = new Map<string, Contact>()

export function rememberRemovedContact(account: string, contact: Contact): void {
  const key = conversationKey(account, contact.jid)
  removed.delete(key)
  removed.set(key, contact)
  for (const oldest of removed.keys()) {
    if (removed.size <= MAX_CONTACTS) break
    removed.delete(oldest)
  }
}

/** Only his chat was removed: the roster has him still. */
export const isRemovedChatOfContact = (account: string, jid: string): boolean =>
  removed.get(conversationKey(account, jid))?.subscription !== undefined

/** He isn't in the roster any more, and comes back as the stranger that he is now. */
export function forgetSubscription(account: string | null, jid: string): void {
  const key = conversationKey(account ?? '', jid)
  const contact = removed.get(key)
  if (contact) removed.set(key, { ...contact, subscription: undefined })
}

/** The same for everybody whom the whole roster doesn't name. */
export function forgetSubscriptionsBut(account: string | null, roster: ReadonlySet<string>): void {
  for (const [key, { jid }] of removed)
    if (key === conversationKey(account ?? '', jid) && !roster.has(bareJid(jid))) forgetSubscription(account, jid)
}

/** The remembered contact, which is forgotten with this. */
export function takeRemovedContact(account: string | null, jid: string): Contact | undefined {
  const key = conversationKey(account ?? '', jid)
  const contact = removed.get(key)
  removed.delete(key)
  return contact
}

import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { searchForm } from '@/core/searchForm'

const LATIN = 'ABCEHKMOPTXYaceopxy'
const RUSSIAN = 'АВСЕНКМОРТХУасеорху'

/** A name as the eye takes it: without signs that nobody sees, and with one form of the letters that look alike. */
const seenForm = (name: string): string =>
  searchForm(
    name
      .normalize('NFKC')
      .replace(/\p{DI}/gu, '')
      .replace(/\s+/g, ' ')
      .trim()
      .replace(/[A-Z]/gi, (letter) => RUSSIAN[LATIN.indexOf(letter)] ?? letter),
  )

/**
 * Lists somebody under the name that others give him. Whoever is there already keeps his own, and one who comes under
 * the name of another stays an address: he would pass for him.
 */
export function nameStranger(jid: string, name: string, preview: string, ts: number): void {
  const { contacts, jid: own, touchContact, setContactName } = useSession.getState()
  const { displayName } = useChatPrefs.getState()
  const isTaken = () => contacts.some((other) => seenForm(displayName(other, own)) === seenForm(name))
  const isNamed = findContact(contacts, jid) !== undefined || isTaken()
  touchContact(jid, preview, ts)
  if (!isNamed) setContactName(jid, name)
}

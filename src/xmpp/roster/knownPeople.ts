import { perAccount } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import { isRosterContact } from '@/core/session/contact'
import { personOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { roomRecipients } from '@/xmpp/ports'

const roster = perAccount(() => {
  let resolve = () => {}
  const loaded = new Promise<void>((settle) => (resolve = settle))
  const state = {
    isLoaded: false,
    loaded,
    noteLoaded() {
      state.isLoaded = true
      resolve()
    },
  }
  return state
})

export const noteRosterLoaded = (): void => roster().noteLoaded()
export const isRosterLoaded = (): boolean => roster().isLoaded
export const untilRosterLoaded = (): Promise<void> => roster().loaded

/**
 * Whether the user knows this person: a contact, somebody he wrote to, or somebody he allowed in the given group.
 * Strangers learn nothing about him.
 */
export function isKnownPerson(jid: string, room?: string): boolean {
  const { jid: account } = useSession.getState()
  const person = bareJid(jid)
  if (!account || person === bareJid(account)) return true
  return (
    isRosterContact(personOf(person)) ||
    useChatPrefs.getState().get(person).wroteTo === true ||
    (room !== undefined && roomRecipients.load(account, room).includes(person))
  )
}

/** The same once the roster is there; before, everybody looks like a stranger. */
export async function isKnownOnceLoaded(jid: string): Promise<boolean> {
  const { loaded } = roster()
  if (isKnownPerson(jid)) return true
  await loaded
  return isKnownPerson(jid)
}

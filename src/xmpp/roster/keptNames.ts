import { perAccount } from '@/core/account/perAccount'
import { bareJid, localPart } from '@/core/jid'
import { keepItem } from '@/core/keptStorage'
import { readStoredState, writeStoredState } from '@/core/observableStore'
import { type Contact, isChat, isRoom, isRosterContact } from '@/core/session/contact'
import { contactByJid } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { forgetFamiliarNames } from '@/xmpp/roster/familiarNames'

/* Names of people and groups, kept on this device: offline, neither the roster nor the bookmarks can be read. */

const KEPT = 1000

const LISTS = {
  people: isRosterContact,
  groups: (contact: Contact) => isRoom(contact) && isChat(contact),
}
type List = keyof typeof LISTS

const storageKey = (list: List) => `tremzorchat-${list}:${bareJid(useSession.getState().jid)}`

/** Called whenever the server has sent the whole list, or a change of it. */
export function keepNames(list: List): void {
  const known = useSession.getState().contacts.filter(LISTS[list]).slice(0, KEPT)
  try {
    writeStoredState(storageKey(list), Object.fromEntries(known.map(({ jid, name, kind }) => [jid, { name, kind }])))
  } catch {
    // full or blocked storage: an offline start then shows fewer names
  }
}

function readNames(list: List): Contact[] {
  return Object.entries(readStoredState(storageKey(list)) ?? {}).flatMap(([jid, entry]) => {
    const { name, kind } = (entry ?? {}) as Partial<Record<keyof Contact, unknown>>
    if (typeof name !== 'string') return []
    return list === 'people' ? [{ jid, name }] : [{ jid, name, kind: kind === 'channel' ? 'channel' : 'group' }]
  })
}

/** When the groups were listed by their names alone, and which. */
const byName = perAccount(() => ({ at: Infinity, groups: new Set<string>() }))

/**
 * The groups that aren't listed yet, for the first list of people: coming after it, they would push another chat under
 * the finger.
 */
export function groupsByName(): Contact[] {
  const { contacts } = useSession.getState()
  const groups = readNames('groups').filter(({ jid }) => !contactByJid(contacts, jid))
  Object.assign(byName(), { at: Date.now(), groups: new Set(groups.map(({ jid }) => jid)) })
  return groups
}

/** Whether a group is still listed by its name alone, and the user has neither opened it nor written there. */
export const isNameAlone = ({ jid, mucNick, lastTs = 0 }: Contact): boolean =>
  byName().groups.has(jid) && !mucNick && lastTs < byName().at && useSession.getState().activeJid !== jid

/** Called at sign-out: the next user of this device must not see them. */
export function forgetNames(): void {
  for (const list of ['people', 'groups'] as const) keepItem(storageKey(list), null)
  forgetFamiliarNames()
}

/** Who was listed for a waiting text alone, by his address. */
const isUnnamed = ({ jid, name, subscription }: Contact) =>
  subscription === undefined && (name === jid || name === localPart(jid))

/** Lists the people and groups that aren't listed yet, or without a name. Everything else about them comes with the connection. */
export function listKeptNames(): void {
  const { jid, contacts, setContacts } = useSession.getState()
  if (!jid) return
  const isNews = (kept: Contact) => {
    const known = contactByJid(contacts, kept.jid)
    return !known || isUnnamed(known)
  }
  setContacts([...readNames('people'), ...readNames('groups')].filter(isNews))
}

import { bareJid, isLikelyMucJid, localPart } from '@/core/jid'
import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { type Contact, isRoom } from '@/core/session/contact'
import { findContact, patchContact } from '@/core/session/contactList'
import { personOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { withTimeout } from '@/core/withTimeout'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'
import { nameContacts } from '@/xmpp/roster/familiarNames'
import { groupsByName, keepNames } from '@/xmpp/roster/keptNames'
import { isRosterLoaded, noteRosterLoaded } from '@/xmpp/roster/knownPeople'

export const NS_ROSTER = 'jabber:iq:roster'
const ROSTER_TIMEOUT_MS = 5000

export function rosterItemToContact(item: Element): Contact {
  const { jid = '', name, subscription } = item.attrs
  const circles = item
    .getChildren('group')
    .map((group) => group.text().trim())
    .filter(Boolean)
  return {
    jid,
    name: name || localPart(jid) || jid,
    ...(circles.length > 0 && { circles }),
    ...(subscription !== undefined && { subscription }),
  }
}

const itemsOf = (query: Element): Element[] => query.getChildren('item').filter(({ attrs }) => attrs.jid)

/** True when the roster is loaded. A failure leaves the contacts as they are. */
export async function fetchRoster(): Promise<boolean> {
  const client = getXmpp()
  if (!client) return false
  const request = xml('iq', { type: 'get', id: makeId('r') }, xml('query', { xmlns: NS_ROSTER }))
  try {
    const answer = await withTimeout(client.iqCaller.request(request), ROSTER_TIMEOUT_MS, 'XMPP_ROSTER_TIMEOUT')
    const query = answer.getChild('query', NS_ROSTER)
    if (getXmpp() !== client || !query) return false
    const contacts = nameContacts(
      itemsOf(query).map((item) => ({ subscription: 'none', ...rosterItemToContact(item) })),
    )
    useSession.getState().setContacts(isRosterLoaded() ? contacts : [...contacts, ...groupsByName()])
    useSession.getState().pruneRoster(contacts.map(({ jid }) => jid))
    noteRosterLoaded()
    keepNames('people')
    log.info('roster', 'loaded', { count: contacts.length })
    return true
  } catch (error) {
    if (getXmpp() === client) log.error('roster', 'fetch failed', error)
    return false
  }
}

/** Applies a roster change that the own server announces. False for any other sender: anyone could send one. */
export function handleRosterPush(iq: Element): boolean {
  const query = iq.getChild('query', NS_ROSTER)
  const { from } = iq.attrs
  if (!query || (from && from.toLowerCase() !== bareJid(getLocalJid()))) return false

  const store = useSession.getState()
  const removed: string[] = []
  const changed: Contact[] = []
  for (const item of itemsOf(query)) {
    const contact = rosterItemToContact(item)
    const { jid, circles, subscription } = contact
    if (subscription === 'remove') {
      removed.push(jid)
      log.info('roster', 'push remove', { jid })
    } else {
      changed.push({ subscription: personOf(jid)?.subscription, ...contact })
      if (subscription === 'from' || subscription === 'both') store.removeSubRequest(jid) // answered on another device
      log.info('roster', 'push upsert', { jid, circles, subscription })
    }
  }
  // Before the whole list it would be taken for the first one.
  if (changed.length > 0) store.setContacts(isRosterLoaded() ? nameContacts(changed) : changed)
  if (removed.length > 0) store.removeContacts(removed)
  keepNames('people')
  return true
}

/** Makes sure that someone is in the contact list, with these fields. */
export function ensureContact(jid: string, patch?: Partial<Contact>): void {
  const store = useSession.getState()
  const bare = bareJid(jid)
  const known = findContact(store.contacts, bare)
  if (known && (!patch || patchContact(known, patch) === known)) return
  // Strangers show with their whole address, since a contact elsewhere may have the same name.
  const name = (isRoom(patch) || isLikelyMucJid(bare)) && localPart(bare)
  store.setContacts([{ name: name || bare, ...known, ...patch, jid: known?.jid ?? bare }])
}

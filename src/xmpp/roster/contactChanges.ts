import { conditionOf } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { bareJid, isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { wireText } from '@/core/protocol/wireText'
import { type Contact, isRoom, isRosterContact } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { contactOf, personOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { connectedClient, getLocalJid } from '@/xmpp/client/sessionRuntime'
import { ensureContact, NS_ROSTER } from '@/xmpp/roster/roster'

export async function addContact(jid: string, typedName?: string): Promise<void> {
  const client = connectedClient()
  const bare = bareJid(jid)
  const name = wireText(typedName ?? '').trim()
  useSession.getState().allowChatBack(bare)
  const item = xml('item', { jid: bare, ...(name && { name }) })
  // Whoever is in the roster, like a friend whose chat was deleted, would lose the name and the groups that he has there.
  if (name || !isRosterContact(personOf(bare)))
    await client.iqCaller.request(
      xml('iq', { type: 'set', id: makeId('roster') }, xml('query', { xmlns: NS_ROSTER }, item)),
    )
  await client.send(xml('presence', { to: bare, type: 'subscribe' }))
  if (!contactOf(bare)) ensureContact(bare, name ? { name } : undefined)
}

/** Only other people are in the roster: no rooms, no cabins, not the account itself. */
export function shouldRosterRemove(ownJid: string | null | undefined, jid: string, contact?: Contact): boolean {
  const bare = bareJid(jid)
  return bare.includes('@') && bare !== bareJid(ownJid) && !isRoom(contact) && !contact?.mucNick && !isCabinRoom(bare)
}

const rosterRemoveIq = (jid: string, id: string): Element =>
  xml(
    'iq',
    { type: 'set', id },
    xml('query', { xmlns: NS_ROSTER }, xml('item', { jid: bareJid(jid), subscription: 'remove' })),
  )

const isRosterGoneError = (failure: unknown): boolean => conditionOf(failure) === 'item-not-found'

export async function removeFromRoster(jid: string): Promise<void> {
  const client = connectedClient()
  const bare = bareJid(jid)
  const { contacts, jid: account } = useSession.getState()
  if (!shouldRosterRemove(getLocalJid() ?? account, bare, findContact(contacts, bare))) return
  try {
    await client.iqCaller.request(rosterRemoveIq(bare, makeId('roster')))
    log.info('roster', 'removed', { jid: bare })
  } catch (error) {
    if (!isRosterGoneError(error)) throw error
    log.info('roster', 'remove: not in roster', { jid: bare })
  }
}

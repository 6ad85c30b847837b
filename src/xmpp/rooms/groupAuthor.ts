/* XEP-0421: Occupant Identifiers */

import type { Element } from '@xmpp/client-core'
import { perAccount } from '@/core/account/perAccount'
import { bareJid, isCabinRoom, jidResource } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { type Opened, roomRecipients } from '@/xmpp/ports'
import { noteInCabin, personInCabin } from '@/xmpp/rooms/cabinMemory'

const authors = new WeakMap<Element, string>()

/** Occupant ids by room address: whoever takes over a nick gets another one. */
const occupantIds = perAccount(() => new Map<string, string>())
const occupantIdOf = (stanza: Element) => stanza.getChild('occupant-id', NS.OCCUPANT_ID)?.attrs.id

/** `realJid`: the person's address, where the room tells it. */
export function noteOccupantId(presence: Element, realJid: string): void {
  const id = occupantIdOf(presence)
  const { from = '' } = presence.attrs
  if (!id) return
  occupantIds().set(from, id)
  if (realJid && isCabinRoom(from)) noteInCabin(bareJid(from), id, bareJid(realJid))
}

/** Whether a replayed message is by somebody who had the nick before. */
export function isOfFormerOwner(message: Element): boolean {
  const [id, present] = [occupantIdOf(message), occupantIds().get(message.attrs.from ?? '')]
  return id !== undefined && present !== undefined && id !== present
}

function keepAuthor(message: Element, jid: string | undefined, isOld = false): string | undefined {
  const author = bareJid(jid?.trim())
  if (!author.includes('@') || author === bareJid(message.attrs.from)) return undefined
  authors.set(message, author)
  roomRecipients.meet(bareJid(getLocalJid()), bareJid(message.attrs.from), author, { isOld })
  return author
}

/**
 * Notes the author that the room's archive names. It puts that element after everything the author wrote himself. In
 * any other message the element is the sender's own claim.
 */
export function noteArchivedAuthor(message: Element, room: string): void {
  if (bareJid(message.attrs.from) === room)
    keepAuthor(message, message.getChildren('x', NS.MUC_USER).at(-1)?.getChild('item')?.attrs.jid, true)
}

/** For what a message says once it is opened. */
export function copyAuthor(message: Element, opened: Element): void {
  const author = authors.get(message)
  if (author) authors.set(opened, author)
}

/**
 * The bare JID of a group message's author; undefined until the room has told it. Only the room may: the first keys
 * seen for an address are trusted. It is remembered, since the author may leave while his message is being decrypted.
 */
export function groupAuthorOf(message: Element): string | undefined {
  const known = authors.get(message)
  if (known) return known
  const { from = '' } = message.attrs
  const [room, id] = [bareJid(from), occupantIdOf(message)]
  if (id && isCabinRoom(room))
    return keepAuthor(message, personInCabin(room, id), message.getChild('delay', NS.DELAY) !== undefined)
  if (isOfFormerOwner(message)) return undefined
  return keepAuthor(message, useSession.getState().resolveMucOccupantJid(room, jidResource(from)))
}

/**
 * Whether a message that the room gives no author opens as that person's. It says nothing about others under that nick:
 * anybody can send a copy.
 */
export async function proveAuthor(message: Element, author: string, open: () => Promise<Opened>): Promise<boolean> {
  authors.set(message, author)
  const isHis = await open().then(
    ({ is }) => is === 'text',
    () => false,
  )
  if (!isHis) authors.delete(message)
  return isHis
}

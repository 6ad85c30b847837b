import type { Element } from '@xmpp/client-core'
import { perAccount } from '@/core/account/perAccount'
import { bareJid, jidResource } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'

const authors = new WeakMap<Element, string>()

/** By address in a room, the id that it gives to whoever has that nick. Another person gets another one. */
const occupantIds = perAccount(() => new Map<string, string>())
const occupantIdOf = (stanza: Element) => stanza.getChild('occupant-id', NS.OCCUPANT_ID)?.attrs.id

export function noteOccupantId(presence: Element): void {
  const id = occupantIdOf(presence)
  if (id) occupantIds().set(presence.attrs.from ?? '', id)
}

/** Whether a text that the room replays comes from somebody who had the nick before. */
export function isOfFormerOwner(message: Element): boolean {
  const [id, present] = [occupantIdOf(message), occupantIds().get(message.attrs.from ?? '')]
  return id !== undefined && present !== undefined && id !== present
}

function keepAuthor(message: Element, jid: string | undefined): string | undefined {
  const author = bareJid(jid?.trim())
  if (!author.includes('@') || author === bareJid(message.attrs.from)) return undefined
  authors.set(message, author)
  return author
}

/**
 * For a message that the room's own archive gave: it names the author after everything that he wrote himself, whoever
 * has his nick by now. In any other message that element is the sender's own word.
 */
export function noteArchivedAuthor(message: Element, room: string): void {
  if (bareJid(message.attrs.from) === room)
    keepAuthor(message, message.getChildren('x', NS.MUC_USER).at(-1)?.getChild('item')?.attrs.jid)
}

/**
 * The bare address behind the nick of a group message; none until the room has told. Only the room may: the first keys
 * that are met under an address are trusted. Once known it stays, since the author may leave while his text is opened.
 */
export function groupAuthorOf(message: Element): string | undefined {
  const { from = '' } = message.attrs
  const present = () =>
    isOfFormerOwner(message) ? undefined : useSession.getState().resolveMucOccupantJid(bareJid(from), jidResource(from))
  return authors.get(message) ?? keepAuthor(message, present())
}

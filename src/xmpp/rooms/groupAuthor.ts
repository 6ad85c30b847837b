import type { Element } from '@xmpp/client-core'
import { bareJid, jidResource } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'

const authors = new WeakMap<Element, string>()

/** A room's archive names the author after everything that he wrote himself. */
const namedByArchive = (message: Element): string | undefined =>
  message.getChildren('x', NS.MUC_USER).at(-1)?.getChild('item')?.attrs.jid

/**
 * The bare address behind the nick of a group message; none until the room has told. It proves nothing: it says whose
 * keys to try. Once known it stays, since the author may leave while his text is being opened.
 */
export function groupAuthorOf(message: Element): string | undefined {
  const known = authors.get(message)
  if (known) return known
  const { from = '' } = message.attrs
  const room = bareJid(from)
  const present = useSession.getState().resolveMucOccupantJid(room, jidResource(from))
  const author = bareJid((present ?? namedByArchive(message))?.trim())
  if (!author.includes('@') || author === room) return undefined
  authors.set(message, author)
  return author
}

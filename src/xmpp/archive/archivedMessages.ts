import type { Element } from '@xmpp/client-core'
import { bareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { makeId } from '@/core/ids'
import { findByAnyId } from '@/core/session/messageIndex'
import { isSameMessage } from '@/core/session/messageOrder'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { applyAuthenticatedCorrection, applyAuthenticatedRetraction } from '@/xmpp/actions/applyAction'
import type { ParsedMessage } from '@/xmpp/receiving/parsedMessage'

/** An edit or a retraction read from an archive, applied once its page is stored. */
export interface ArchivedAction {
  peer: string
  parsed: ParsedMessage
}

const MAX_DEFERRED_REPLACEMENTS = 128

/** The chat that an archived message belongs to. */
export function archivePeerOf(message: Element, me: string): string {
  const from = bareJid(message.attrs.from)
  return message.attrs.type !== 'groupchat' && from === me ? bareJid(message.attrs.to) : from
}

/** What couldn't be opened before stands in the chat as an unreadable message. */
function removeUnreadableCopy(peer: string, action: ChatMessage): void {
  const copies = findByAnyId(messagesWith(peer), action.id)
  if (copies.length && copies.every((copy) => copy.omemoError && isSameMessage(copy, action)))
    useSession.getState().deleteMessageLocal(peer, action.id)
}

export function applyArchivedAction({ peer, parsed }: ArchivedAction): void {
  removeUnreadableCopy(peer, parsed.msg)
  if (parsed.retraction) applyAuthenticatedRetraction(peer, parsed.retraction.targetId, parsed.msg)
  else if (parsed.correction) applyAuthenticatedCorrection(peer, parsed.correction.replaceId, parsed.msg)
}

export const isAction = (parsed: ParsedMessage): boolean => Boolean(parsed.correction ?? parsed.retraction)

export const asArchived = (msg: ChatMessage, archiveId: string, receipt: ChatMessage['receipt']): ChatMessage => ({
  ...msg,
  id: msg.id || archiveId || makeId('m'),
  fromArchive: true,
  receipt,
})

export type Replacement = () => Promise<ParsedMessage | null>

/** Recovery replacements of one page wait here until it is stored. */
export function replacementQueue(): { defer: (replacement: Replacement) => boolean; queue: Replacement[] } {
  const queue: Replacement[] = []
  return {
    queue,
    defer: (replacement) => queue.length < MAX_DEFERRED_REPLACEMENTS && queue.push(replacement) > 0,
  }
}

import type { Element } from '@xmpp/client-core'
import { elText } from '@/core/elements'
import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import type { ArchiveClock } from '@/core/places/archiveClock'
import type { ChatMessage, StanzaId } from '@/core/session/chatMessage'
import { makeId } from '@/core/ids'
import { findSameIdentity } from '@/core/session/messageIndex'
import { isOtherText, isSameMessage } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { applyAction } from '@/xmpp/actions/applyAction'
import { handleReceiptOrMarker } from '@/xmpp/markers/receiptsAndMarkers'
import type { ArchiveItem } from '@/xmpp/archive/archiveQuery'
import { encryptedPayload } from '@/xmpp/receiving/deviceKeys'
import { messageStableId } from '@/xmpp/receiving/messageElement'
import type { ParsedMessage, ParseOptions, Reading } from '@/xmpp/receiving/parsedMessage'
import { parseChatMessageEl } from '@/xmpp/receiving/parseMessage'

/** An edit or a retraction read from an archive, applied once its page is stored. */
export interface ArchivedAction {
  peer: string
  parsed: ParsedMessage
}

const MAX_DEFERRED_REPLACEMENTS = 128

/** Removes the placeholder of a message that couldn't be decrypted before. */
function removeUnreadableCopy(peer: string, action: ChatMessage): void {
  const copy = findSameIdentity(messagesWith(peer), action)
  const isCopy = copy?.omemoError && isSameMessage(copy, action) && !isOtherText(copy, action)
  if (isCopy) useSession.getState().deleteMessageLocal(peer, copy)
}

export function applyArchivedAction({ peer, parsed }: ArchivedAction, { fromArchive = true } = {}): void {
  removeUnreadableCopy(peer, parsed.msg)
  applyAction(peer, parsed, { fromArchive })
}

/** Applies an archived receipt or read marker of the peer, or of a group's members. True when it was one. */
export const takePeersReceipt = (message: Element, account: string): boolean =>
  bareJid(message.attrs.from) !== account &&
  handleReceiptOrMarker(message, { carbonSent: false, meBare: account, archived: true })

/** The user's own read marker from another device: the chat and the message id. */
export function readElsewhere(message: Element, account: string): { chat: string; id: string } | undefined {
  const id = message.getChild('displayed', NS.CHAT_MARKERS)?.attrs.id
  const chat = bareJid(message.attrs.to)
  const own = bareJid(message.attrs.from) === account && chat !== '' && chat !== account
  const bare = !elText(message.getChild('body')) && !encryptedPayload(message)
  return id && own && bare ? { chat, id } : undefined
}

export const asArchived = (msg: ChatMessage, archiveId: string, receipt: ChatMessage['receipt']): ChatMessage => ({
  ...msg,
  id: msg.id || archiveId || makeId('m'),
  fromArchive: true,
  receipt,
})

/**
 * The stored message at the place of its archive entry, which can't be decrypted again. A message that was sent twice,
 * because the program died in between, may be decrypted only once here: it still belongs where it came first, as for
 * everybody else.
 */
export const atEntry = (known: ChatMessage, entry: StanzaId, ts = known.ts): ChatMessage => ({
  ...known,
  ts,
  ...(entry.id && { stanzaIds: [entry] }),
  fromArchive: true,
})

/** Gives the entry a time of its own within its second. */
export const timedBy = (clock: ArchiveClock, chat: string, item: ArchiveItem): ArchiveItem =>
  item.ts === undefined ? item : { ...item, ts: clock(chat, messageStableId(item.msg), item.ts) }

type Replacement = () => Promise<Reading>

/** Parses an archive entry. `archive`: whose it is, the account or a room. */
export async function readEntry(
  { msg, ts, archiveId }: ArchiveItem,
  archive: string,
  options: Omit<ParseOptions, 'at' | 'archiveId'>,
): Promise<Reading> {
  const entry = { by: archive, id: archiveId }
  const reading = await parseChatMessageEl(msg, { ...options, at: ts, ...(archiveId && { archiveId: entry }) })
  return reading.kind === 'known' ? { ...reading, msg: atEntry(reading.msg, entry, ts) } : reading
}

/** Stores a recovered message at the time of the one that it replaces; answers it and whether it is new. */
export function storeReplacement({ msg }: ParsedMessage): { message: ChatMessage; isNew: boolean } {
  const ts = findSameIdentity(messagesWith(msg.from), msg)?.ts ?? msg.ts
  const message: ChatMessage = { ...msg, ts, fromArchive: true }
  return { message, isNew: useSession.getState().addMessage(message) }
}

/** Recovery replacements of one page wait here until it is stored. */
export function replacementQueue(): { defer: (replacement: Replacement) => boolean; queue: Replacement[] } {
  const queue: Replacement[] = []
  return {
    queue,
    defer: (replacement) => queue.length < MAX_DEFERRED_REPLACEMENTS && queue.push(replacement) > 0,
  }
}

import { keptItems } from '@/core/decisionCopy'
import { bareJid } from '@/core/jid'
import { parseJson, recordOf } from '@/core/json'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIdentity } from '@/core/session/messageOrder'

/** What the user deleted from a chat on this device. The server's archive still has it, and would bring it back. */
interface DeletedHere {
  /** The chat was cleared: everything up to this time is gone. 0 when it never was. */
  upTo: number
  /** `messageIdentity` of single messages, the last deleted last; in groups with the archive's id. */
  keys: string[]
}

const MAX_KEYS = 1000
/** The newest messages of a cleared chat are known by name: the archive may have later times for them. */
const NAMED_WHEN_CLEARED = 100

const PREFIX = 'tremzor.deletedHere.v1:'
const storageKey = (account: string, peer: string) => `${PREFIX}${bareJid(peer)}:${bareJid(account)}`

/** The archive is read after `decisionsRestored`, or it would bring back what was deleted last. */
const stored = keptItems('tremzor.deletedHere', PREFIX)

function load(account: string, peer: string): DeletedHere {
  const { upTo, keys } = recordOf(parseJson(stored.read(storageKey(account, peer)) ?? ''))
  return { upTo: typeof upTo === 'number' ? upTo : 0, keys: Array.isArray(keys) ? keys : [] }
}

const namesInArchive = (message: ChatMessage): string[] =>
  (message.stanzaIds ?? []).map(({ id }) => messageIdentity({ ...message, id }))

/** In a group a stranger can write under the nick and the id of another message, which must not stay away with his. */
function namesToKeep(message: ChatMessage): string[] {
  const names = message.mucNick && !message.mine ? namesInArchive(message) : []
  return names.length > 0 ? names : [messageIdentity(message)]
}

/** Keeps these messages, and all up to a time, from coming back. */
export function rememberDeleted(account: string, peer: string, messages: readonly ChatMessage[], upTo = 0): void {
  const known = load(account, peer)
  const keys = [...known.keys, ...messages.flatMap(namesToKeep)].slice(-MAX_KEYS)
  stored.write(storageKey(account, peer), JSON.stringify({ upTo: Math.max(known.upTo, upTo), keys }))
}

/**
 * Keeps a whole chat from coming back. The line is drawn at a message and not at the present: what was written to us
 * meanwhile, and isn't fetched yet, must still arrive. `lastTs` stands in while no message is loaded.
 */
export function rememberCleared(account: string, peer: string, messages: readonly ChatMessage[], lastTs = 0): void {
  const named = messages.slice(-NAMED_WHEN_CLEARED)
  const oldest = named.find(({ receipt }) => receipt !== 'sending' && receipt !== 'failed')
  rememberDeleted(account, peer, named, Math.min(named.length ? (oldest?.ts ?? 0) : lastTs, serverNow()))
}

/** By what names single messages were deleted, for a device that can't decrypt the archive's copies. */
export const deletedNames = (account: string, peer: string): readonly string[] => load(account, peer).keys

/** The archive holds nothing to show from before this time; 0 for a chat that was never cleared. */
export const clearedUpTo = (account: string, peer: string): number => load(account, peer).upTo

/** Messages from the archive, less those that were deleted here. */
export function withoutDeletedHere(account: string, peer: string, archived: readonly ChatMessage[]): ChatMessage[] {
  const { upTo, keys } = load(account, peer)
  const deleted = new Set(keys)
  const isDeleted = (message: ChatMessage) =>
    [messageIdentity(message), ...namesInArchive(message)].some((name) => deleted.has(name))
  return archived.filter((message) => !(upTo && message.ts <= upTo) && !(deleted.size > 0 && isDeleted(message)))
}

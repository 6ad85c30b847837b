import type { ChatPrefEntry } from '@/core/chatprefs/chatPrefEntry'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { keptItems } from '@/core/decisionCopy'
import { bareJid } from '@/core/jid'
import { parseJson, recordOf } from '@/core/json'
import { serverNow } from '@/core/serverTime'
import { type ChatMessage, writerOf } from '@/core/session/chatMessage'
import { messageIdentity } from '@/core/session/messageOrder'
import { isInClear } from '@/core/session/sameMessage'

/** What the user deleted from a chat on this device. The server's archive still has it, and would bring it back. */
interface DeletedHere {
  /** The chat was cleared: everything up to this time is gone. 0 when it never was. */
  upTo: number
  /** When the last text was written that the chat had then. */
  clearedTo: number
  /** The last text of somebody else among them: what comes then may be dated before it. */
  clearedToId?: string
  mark?: MovedMark
  /** `messageIdentity` of single messages, the last deleted last; in groups with the archive's id. */
  keys: string[]
  /** Those of them that their authors took back: no backup brings them here again. */
  takenBack: string[]
  /** Own edits and deletions, each with the own text that it was about and that is gone, by their ids. */
  changes: Change[]
  /** Neighbours that were deleted together: from after the first time up to the second. */
  stretches: Stretch[]
  /** So many of the keys came in the last minute before `at`, the time of the last deletion. */
  lately: number
  at: number
}

type Stretch = [from: number, to: number]
type Change = [id: string, textId: string]
/**
 * Somebody has read up to a text, and deletes that one: the text before it bears the mark since. Both as the archive calls
 * them. His other devices may still be told the first one.
 */
export type MovedMark = [gone: string, next: string]

/**
 * Whoever deletes eight single messages of a chat each day, or four of a group, gets there in a year, and then sees the
 * oldest again.
 */
const MAX_KEYS = 3000
/** The outermost of many neighbours are known by name: the archive may have other times for them. */
const NAMED = 100

/** A shell has stored the chat by then. */
const STORED_AFTER_MS = 60_000

const PREFIX = 'tremzor.deletedHere.v1:'
const storageKey = (account: string, peer: string) => `${PREFIX}${bareJid(peer)}:${bareJid(account)}`

/** The archive is read after `decisionsRestored`, or it would bring back what was deleted last. */
const stored = keptItems('tremzor.deletedHere', PREFIX)

function load(account: string, peer: string): DeletedHere {
  const { upTo, clearedTo, clearedToId, mark, keys, takenBack, changes, stretches, lately, at } = recordOf(
    parseJson(stored.read(storageKey(account, peer)) ?? ''),
  )
  const isPair = (entry: unknown): entry is [never, never] => Array.isArray(entry) && entry.length === 2
  return {
    upTo: typeof upTo === 'number' ? upTo : 0,
    clearedTo: Number(clearedTo) || 0,
    clearedToId: typeof clearedToId === 'string' ? clearedToId : undefined,
    mark: isPair(mark) ? mark : undefined,
    keys: Array.isArray(keys) ? keys : [],
    takenBack: Array.isArray(takenBack) ? takenBack : [],
    changes: Array.isArray(changes) ? changes.filter(isPair) : [],
    stretches: Array.isArray(stretches) ? stretches.filter(isPair) : [],
    lately: Number(lately) || 0,
    at: Number(at) || 0,
  }
}

const namesInArchive = (message: ChatMessage): string[] =>
  (message.stanzaIds ?? []).map(({ id }) => messageIdentity({ ...message, id }))

/**
 * Whoever missed the confirmation sends a text again, and a group's archive calls that one otherwise. Of a closed text only
 * the room tells the writer. A plain one has no such name: simple bots use their ids again.
 */
function writerName({ authenticatedSender, expectedSender, omemoError, id }: ChatMessage): string[] {
  const writer = authenticatedSender ?? (omemoError && expectedSender)
  return writer ? [`${writer} ${id}`] : []
}

/** By any of these it may be known that a message was deleted. */
const namesOf = (message: ChatMessage): string[] => [
  messageIdentity(message),
  ...writerName(message),
  ...namesInArchive(message),
]

/** Whether these names, also those of another device, speak of the message. */
export const isAmong = (names: ReadonlySet<string>, message: ChatMessage): boolean =>
  names.size > 0 && namesOf(message).some((name) => names.has(name))

/**
 * In a group a stranger can write under the nick and the id of another message, which must not stay away with his. Nor
 * must the next text of a simple bot, which uses its ids again, but doesn't encrypt.
 */
function namesToKeep(message: ChatMessage): string[] {
  if (message.mine || !(message.mucNick || isInClear(message))) return [messageIdentity(message)]
  const isKnown = message.authenticatedSender || message.stanzaIds?.length
  return [...(isKnown ? [] : [messageIdentity(message)]), ...writerName(message), ...namesInArchive(message)]
}

/** Messages without one between them that stays, by their times. */
function neighbours(gone: readonly ChatMessage[], left: readonly ChatMessage[]): ChatMessage[][] {
  const staying = left.map(({ ts }) => ts).toSorted((a, b) => a - b)
  const runs: ChatMessage[][] = []
  let [passed, passedBefore] = [0, -1]
  for (const message of gone.toSorted((a, b) => a.ts - b.ts)) {
    while (passed < staying.length && staying[passed]! <= message.ts) passed++
    if (passed === passedBefore) runs.at(-1)!.push(message)
    else runs.push([message])
    passedBefore = passed
  }
  return runs
}

/**
 * Keeps these messages from coming back, and all up to a time. `left`: what stays in the chat. Many neighbours are kept
 * away as one stretch of time.
 */
export function rememberDeleted(
  account: string,
  peer: string,
  messages: readonly ChatMessage[],
  {
    upTo = 0,
    clearedTo = 0,
    clearedToId,
    mark,
    left,
    changes = [],
  }: Partial<Pick<DeletedHere, 'upTo' | 'clearedTo' | 'clearedToId' | 'mark' | 'changes'>> & {
    left?: readonly ChatMessage[]
  } = {},
): void {
  const known = load(account, peer)
  const stretches = [...known.stretches]
  let named = messages
  if (left && messages.length > NAMED)
    named = neighbours(messages, left).flatMap((run) => {
      const [from, to] = [run[0]!.ts, run.at(-NAMED)?.ts ?? 0]
      if (to <= from) return run
      stretches.push([from, to])
      return run.filter(({ ts }, index) => ts === from || index < NAMED || index >= run.length - NAMED)
    })
  const names = named.flatMap(namesToKeep)
  const keys = [...known.keys, ...names].slice(-MAX_KEYS)
  const gone = messages.filter(({ retracted }) => retracted).flatMap(namesToKeep)
  const takenBack = [...known.takenBack, ...gone].slice(-MAX_KEYS)
  const at = Date.now()
  const lately = Math.min(names.length + (at - known.at < STORED_AFTER_MS ? known.lately : 0), keys.length)
  const next: DeletedHere = {
    upTo: Math.max(known.upTo, upTo),
    clearedTo: clearedTo || known.clearedTo,
    clearedToId: clearedToId ?? known.clearedToId,
    mark: mark && known.mark?.[1] === mark[0] ? [known.mark[0], mark[1]] : (mark ?? known.mark),
    keys,
    takenBack,
    changes: [...known.changes, ...changes].slice(-MAX_KEYS),
    stretches,
    lately,
    at,
  }
  stored.write(storageKey(account, peer), JSON.stringify(next))
}

/**
 * Keeps a whole chat from coming back. The line is drawn at a message and not at the present: what was written to us
 * meanwhile, and isn't fetched yet, must still arrive. `lastTs` stands in while no message is loaded.
 */
export function rememberCleared(account: string, peer: string, messages: readonly ChatMessage[], lastTs = 0): void {
  const named = messages.slice(-NAMED)
  const oldest = named.find(({ receipt }) => receipt !== 'sending' && receipt !== 'failed')
  const upTo = Math.min(named.length ? (oldest?.ts ?? 0) : lastTs, serverNow())
  const takenBack = messages.slice(0, -NAMED).filter(({ retracted }) => retracted)
  const clearedTo = Math.min(lastTs, serverNow())
  const clearedToId = useChatPrefs.getState().get(peer).unreadToId
  rememberDeleted(account, peer, [...takenBack, ...named], { upTo, clearedTo, clearedToId })
}

/** The archive may have another time for a message than its copy in a backup. */
const CLOCKS_MS = 10_000

/** What is left of a time when everything between the first and the last of these comes back. */
function around([from, to]: Stretch, times: readonly number[]): Stretch[] {
  const back = times.filter((ts) => ts > from - CLOCKS_MS && ts <= to + CLOCKS_MS)
  if (back.length === 0) return [[from, to]]
  const left: Stretch[] = [
    [from, back[0]! - CLOCKS_MS],
    [back.at(-1)! + CLOCKS_MS, to],
  ]
  return left.filter(([start, end]) => end > start)
}

/** These come back from a backup. What was deleted before the first and after the last of them stays away. */
export function forgetDeleted(account: string, peer: string, messages: readonly ChatMessage[]): void {
  const { upTo, keys, takenBack, changes, stretches } = load(account, peer)
  if (upTo === 0 && keys.length === 0) return
  const times = messages.map(({ ts }) => ts).toSorted((a, b) => a - b)
  const back = new Set(messages.flatMap(namesOf))
  // A closed copy may be older than the archive's word on its writer.
  const unsigned = messages.filter((message) => message.omemoError && !writerOf(message)).map(({ id }) => ` ${id}`)
  const left = [[0, upTo] as Stretch, ...stretches].flatMap((stretch) => around(stretch, times))
  const next: DeletedHere = {
    upTo: left.find(([from]) => from === 0)?.[1] ?? 0,
    clearedTo: 0,
    keys: keys.filter((name) => !back.has(name) && !unsigned.some((id) => name.endsWith(id))),
    takenBack,
    changes,
    stretches: left.filter(([from]) => from > 0),
    lately: 0,
    at: 0,
  }
  stored.write(storageKey(account, peer), JSON.stringify(next))
}

/** Which own text was taken back for everybody, by the id of that deletion or of an earlier edit. */
export const deletedWith = (account: string, peer: string, changeId: string): string | undefined =>
  load(account, peer).changes.find(([id]) => id === changeId)?.[1]

/** By what names single messages were deleted, for a device that can't decrypt the archive's copies. */
export const deletedNames = (account: string, peer: string): readonly string[] => load(account, peer).keys

/** The chat whose deletions an item of local storage tells; none for any other. */
export function chatOfDeletions(account: string, key: string | null): string | undefined {
  const end = `:${bareJid(account)}`
  return key?.startsWith(PREFIX) && key.endsWith(end) ? key.slice(PREFIX.length, -end.length) : undefined
}

/** The archive holds nothing to show from before this time; 0 for a chat that was never cleared. */
export const clearedUpTo = (account: string, peer: string): number => load(account, peer).upTo

/** Whether the chat was cleared after this was kept of it. Clearing it also read it. */
export function isClearedSince(account: string, peer: string, { lastTs = 0, readUpToId }: ChatPrefEntry): boolean {
  const { clearedTo, clearedToId } = load(account, peer)
  return clearedTo > 0 && lastTs <= clearedTo && readUpToId !== clearedToId
}

/** Which text bears the mark of how far the chat is read since the one that the archive calls so was deleted. */
export function nextMark(account: string, peer: string, id: string): string | undefined {
  const { mark } = load(account, peer)
  return mark?.[0] === id ? mark[1] : undefined
}

/** How a copy of a message came here. What differs between the ways follows from this alone. */
export type Way = 'live' | 'archive' | 'disk' | 'backup'

/**
 * Tells which copies must stay away, since the user deleted them here:
 *
 * | They come from | What stays away                                                                       |
 * | -------------- | ------------------------------------------------------------------------------------- |
 * | live           | what was deleted by name: somebody may send it again                                  |
 * | archive        | that, and all in cleared stretches of time                                            |
 * | disk           | what was deleted in the last minute before the program ended, and may not be gone yet |
 * | backup         | what its author took back: the user wants the rest again, see `forgetDeleted`          |
 *
 * Simple bots use their ids again, but don't encrypt: only the archive tells which of their texts is meant.
 */
export function deletedHere(way: Way, account: string, peer: string): (copy: ChatMessage) => boolean {
  const { upTo, keys, takenBack, stretches, lately } = load(account, peer)
  const names = new Set(way === 'backup' ? takenBack : way === 'disk' ? keys.slice(keys.length - lately) : keys)
  const isNamed = (copy: ChatMessage, namesIn = namesOf) =>
    names.size > 0 && namesIn(copy).some((name) => names.has(name))
  const isWithin = ({ ts }: ChatMessage) =>
    (upTo > 0 && ts <= upTo) || stretches.some(([from, to]) => ts > from && ts <= to)
  if (way === 'archive') return (copy) => isWithin(copy) || isNamed(copy)
  if (way === 'backup') return (copy) => isNamed(copy)
  const isBots = ({ mine, encrypted, omemoError }: ChatMessage) =>
    !encrypted && !omemoError && !(mine && way === 'disk')
  return (copy) => isNamed(copy, isBots(copy) ? namesInArchive : namesOf)
}

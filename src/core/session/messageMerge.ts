import { bareJid } from '@/core/jid'
import { isHiddenMessage } from '@/core/protocol/hiddenBody'
import { type ChatMessage, SAID_FIELDS, type StanzaId, writerOf } from '@/core/session/chatMessage'
import { placeOf } from '@/core/session/messageOrder'
import { withReactionsOf } from '@/core/session/reactions'
import { isOtherEntry, isReadable, isSameEntry, isSameMessage } from '@/core/session/sameMessage'

/** Whether the incoming copy opens what the stored one could not, and comes from the same person beyond doubt. */
export function repairs(stored: ChatMessage, incoming: ChatMessage): boolean {
  const readable = incoming.encrypted && !incoming.omemoError && incoming.body && !isHiddenMessage(incoming)
  if (!stored.omemoError || !readable || !isSameMessage(stored, incoming)) return false
  const proven = incoming.authenticatedSender
  const expected = stored.authenticatedSender ?? (stored.mucNick ? stored.expectedSender : stored.from)
  return (
    Boolean(proven) &&
    proven === bareJid(proven) &&
    (bareJid(expected) === proven || isSameEntry(stored, incoming)) &&
    (Boolean(incoming.mucNick) || proven === bareJid(incoming.from))
  )
}

const repaired = (stored: ChatMessage, incoming: ChatMessage): ChatMessage => ({
  ...stored,
  ...Object.fromEntries(SAID_FIELDS.map((field) => [field, incoming[field] ?? stored[field]])),
  edited: incoming.edited ?? stored.edited,
  editedAt: incoming.editedAt ?? stored.editedAt,
  retracted: incoming.retracted ?? stored.retracted,
  takenEdits: incoming.takenEdits ?? stored.takenEdits,
  omemoError: undefined,
  omemoTrustHelp: incoming.omemoTrustHelp,
  encrypted: incoming.encrypted ?? stored.encrypted,
  authenticatedSender: incoming.authenticatedSender,
  senderDevice: incoming.senderDevice,
  expectedSender: undefined,
  recoveryRequest: undefined,
})

/** Other keys, or none, may be here by now, so that another sentence is shown for the message. */
const tellsWhyClosed = (stored: ChatMessage, incoming: ChatMessage): boolean =>
  Boolean(stored.omemoError && incoming.omemoError) &&
  !stored.edited &&
  stored.body !== incoming.body &&
  isSameMessage(stored, incoming)

function newerRequest(stored: ChatMessage, incoming: ChatMessage): ChatMessage['recoveryRequest'] {
  const request = incoming.recoveryRequest
  if (!request || !stored.omemoError || !incoming.omemoError || !isSameMessage(stored, incoming)) return undefined
  const { requestedAt, expiresAt, state } = request
  const valid =
    Number.isFinite(requestedAt) &&
    Number.isFinite(expiresAt) &&
    expiresAt >= requestedAt &&
    (state === 'waiting' || state === 'failed')
  return valid && requestedAt > (stored.recoveryRequest?.requestedAt ?? -Infinity) ? request : undefined
}

/** The stanza ids of both copies, the stored ones first; the same list when the other brings nothing new. */
export function joinStanzaIds(
  stored: StanzaId[] | undefined,
  incoming: readonly StanzaId[] | undefined,
): StanzaId[] | undefined {
  const joined = [...(stored ?? [])]
  for (const { by, id } of incoming ?? [])
    if (!joined.some((known) => known.by === by && known.id === id)) joined.push({ by, id })
  return joined.length > (stored?.length ?? 0) ? joined : stored
}

/** Within a second the archive's order counts, not its times. The other entry may get the very place of this one. */
function isEarlierEntry(stored: ChatMessage, incoming: ChatMessage): boolean {
  const place = incoming.place ?? placeOf(stored)
  return place === placeOf(stored) ? incoming.ts < stored.ts : place < placeOf(stored)
}

/**
 * Whether the copy knows better when the message was sent. Some come live, at whatever time this device wakes up, and
 * some from the archive: only on the server's clock do they keep their order. What was written here, which no stanza
 * brought, listens to the archive alone. A message that was sent twice stands where it came first.
 */
function tellsTime(stored: ChatMessage, incoming: ChatMessage): boolean {
  if (incoming.fromArchive)
    return isOtherEntry(stored, incoming) ? isEarlierEntry(stored, incoming) : incoming.ts !== stored.ts
  return incoming.ts < stored.ts && (!stored.mine || Boolean(stored.originId))
}

/** Only the archive moves a message, and one that was sent twice never down. */
function placeFrom(stored: ChatMessage, incoming: ChatMessage): number | undefined {
  if (!incoming.fromArchive || incoming.place === undefined) return stored.place
  return isOtherEntry(stored, incoming) ? Math.min(placeOf(stored), incoming.place) : incoming.place
}

/**
 * Whether an own text meets its archived copy for the first time, with other words: it may be edited until it leaves, and
 * the program may have ended before that was stored.
 */
const leftWithOtherWords = (stored: ChatMessage, incoming: ChatMessage): boolean =>
  stored.mine &&
  stored.body !== incoming.body &&
  !stored.stanzaIds?.length &&
  Boolean(incoming.stanzaIds?.length && incoming.encrypted) &&
  [stored, incoming].every((message) => message.mediaKind === 'text' && isReadable(message))

export const isUnsent = ({ receipt }: ChatMessage) => receipt === 'sending' || receipt === 'failed'

/** The stored message with what another copy of it adds; undefined when it adds nothing. */
export function mergeMessageUpdate(stored: ChatMessage, incoming: ChatMessage): ChatMessage | undefined {
  let merged = repairs(stored, incoming) ? repaired(stored, incoming) : stored
  if (tellsWhyClosed(stored, incoming))
    merged = { ...merged, body: incoming.body, omemoTrustHelp: incoming.omemoTrustHelp }
  // A room replays what absent people wrote without their address; only its archive has that.
  if (!stored.mine && stored.mucNick && !writerOf(merged) && incoming.expectedSender && isSameEntry(stored, incoming))
    merged = { ...merged, expectedSender: incoming.expectedSender }
  const recoveryRequest = newerRequest(stored, incoming)
  if (recoveryRequest) merged = { ...merged, recoveryRequest }
  const stanzaIds = joinStanzaIds(stored.stanzaIds, incoming.stanzaIds)
  if (stanzaIds !== stored.stanzaIds) merged = { ...merged, stanzaIds }
  if (tellsTime(stored, incoming)) {
    merged = { ...merged, ts: incoming.ts }
    if (isOtherEntry(stored, incoming)) merged.stanzaIds = joinStanzaIds(incoming.stanzaIds, stored.stanzaIds)
  }
  const place = placeFrom(stored, incoming)
  if (place !== stored.place) merged = { ...merged, place }
  // What a server's archive holds has reached it, whatever this device missed of that.
  if (stored.mine && incoming.mine && isUnsent(stored) && !stored.returned && !isUnsent(incoming))
    merged = { ...merged, receipt: incoming.receipt, sendError: undefined }
  // A video note's bubble stands before there is a link, and the program may have ended right after it left.
  if (stored.mine && stored.mediaKind === 'videonote' && !stored.body && !stored.retracted && incoming.encrypted)
    merged = { ...merged, body: incoming.body, mediaUrl: incoming.mediaUrl, encrypted: true }
  if (leftWithOtherWords(stored, incoming)) merged = { ...merged, body: incoming.body }
  // A message is encrypted as it leaves, and the program may have ended before that was stored.
  if (stored.mine && !merged.encrypted && !merged.omemoError && incoming.encrypted && incoming.body === merged.body)
    merged = { ...merged, encrypted: true }
  // A new device may first get back the words of an invitation that it couldn't read, and then the invitation itself.
  if (incoming.cabinInvite && !merged.cabinInvite && !merged.retracted && incoming.body === merged.body)
    merged = { ...merged, cabinInvite: incoming.cabinInvite }
  // A copy from another device, or from the disk, knows what people did with the message meanwhile.
  merged = withReactionsOf(merged, incoming)
  const readBy = new Set([...(stored.readBy ?? []), ...(incoming.readBy ?? [])])
  if (readBy.size > (stored.readBy?.length ?? 0)) merged = { ...merged, readBy: [...readBy] }
  return merged === stored ? undefined : merged
}

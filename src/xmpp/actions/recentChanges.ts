import { perAccount } from '@/core/account/perAccount'
import { withinShares } from '@/core/fairShares'
import { bareJid } from '@/core/jid'

/** An edit or a removal of a message. */
interface Change {
  /** Id of the stanza that brought the change. */
  id: string
  /** Who made the change, and on which device. */
  author?: string
  targetId: string
  ts: number
  fromArchive?: boolean
  /** `ts`: that of its first copy. */
  apply(ts: number): void
}

/**
 * The archive is read upwards: what was deleted comes long after its deletion. A group where thirteen texts a day are
 * edited or deleted gets there in a year.
 */
const KEPT_PER_CHAT = 5000

const changes = perAccount(() => new Map<string, Change[]>())
const changesOf = (chat: string) => changes().get(bareJid(chat)) ?? []

/** Applies the change, and keeps it for `repeatChanges`. */
export function applyChange(chat: string, change: Change): void {
  const known = changesOf(chat)
  const before = known.find(({ id }) => id === change.id)
  // An edit that the archive holds twice counts from its first copy on.
  const ts = before?.fromArchive && change.fromArchive ? Math.min(before.ts, change.ts) : change.ts
  const others = known.filter((other) => other !== before)
  const next = withinShares([...others, { ...change, ts }], KEPT_PER_CHAT, ({ author = '' }) => author)
  changes().set(bareJid(chat), next)
  change.apply(ts)
}

/** Applies known changes again to messages of an archive page, or to all: they may be as they were before. */
export function repeatChanges(chat: string, targetIds?: ReadonlySet<string>): void {
  const known = changesOf(chat).filter(({ targetId }) => targetIds?.has(targetId) ?? true)
  for (const change of known.toSorted((a, b) => a.ts - b.ts)) change.apply(change.ts)
}

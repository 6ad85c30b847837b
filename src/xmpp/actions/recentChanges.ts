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

/** Applies known changes again to messages of an archive page, which may hold them as they were before. */
export function repeatChanges(chat: string, targetIds: ReadonlySet<string>): void {
  const known = changesOf(chat).filter(({ targetId }) => targetIds.has(targetId))
  for (const change of known.toSorted((a, b) => a.ts - b.ts)) change.apply(change.ts)
}

/** Reactions to messages that aren't here yet, by chat and id, then by person. */
const early = perAccount(() => new Map<string, Map<string, () => void>>())
/** More than one burst after a break brings. */
const KEPT_EARLY = 200

const earlyKey = (chat: string, id: string) => `${bareJid(chat)} ${id}`

/** What comes in one burst is decrypted side by side: a reaction may be ready before its message. */
export function reactOnceThere(chat: string, targetId: string, who: string, react: () => void): void {
  const key = earlyKey(chat, targetId)
  early().set(key, (early().get(key) ?? new Map<string, () => void>()).set(who, react))
  if (early().size > KEPT_EARLY) early().delete(early().keys().next().value!)
}

/** A new message is in its chat: what was said of it before it came counts now. */
export function noteThere(chat: string, ids: readonly string[]): void {
  repeatChanges(chat, new Set(ids))
  for (const key of ids.map((id) => earlyKey(chat, id))) {
    const reactions = early().get(key)
    early().delete(key)
    reactions?.forEach((react) => react())
  }
}

import { perAccount } from '@/core/account/perAccount'
import { withinShares } from '@/core/fairShares'
import { bareJid } from '@/core/jid'

/** An edit or a removal of a message. */
interface Change {
  /** Of the stanza that brought it. */
  id: string
  /** Whose word it is. */
  author?: string
  targetId: string
  ts: number
  fromArchive?: boolean
  apply(): void
}

const KEPT_PER_CHAT = 500

const changes = perAccount(() => new Map<string, Change[]>())
const changesOf = (chat: string) => changes().get(bareJid(chat)) ?? []

/** Applies the change, and keeps it for `repeatChanges`. */
export function applyChange(chat: string, change: Change): void {
  const known = changesOf(chat)
  const before = known.find(({ id }) => id === change.id)
  // What an archive holds twice counts where it came first.
  const ts = before?.fromArchive && change.fromArchive ? Math.min(before.ts, change.ts) : change.ts
  const others = known.filter((other) => other !== before)
  const next = withinShares([...others, { ...change, ts }], KEPT_PER_CHAT, ({ author = '' }) => author)
  changes().set(bareJid(chat), next)
  change.apply()
}

/** An archive is read backwards: an older page brings messages as they were before what is known to have changed them. */
export function repeatChanges(chat: string, targetIds: ReadonlySet<string>): void {
  const known = changesOf(chat).filter(({ targetId }) => targetIds.has(targetId))
  for (const change of known.toSorted((a, b) => a.ts - b.ts)) change.apply()
}

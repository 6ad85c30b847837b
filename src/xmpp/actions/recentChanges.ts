import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'

/** An edit or a removal of a message. */
interface Change {
  /** Of the stanza that brought it. */
  id: string
  targetId: string
  ts: number
  apply(): void
}

const KEPT_PER_CHAT = 500

const changes = perAccount(() => new Map<string, Change[]>())
const changesOf = (chat: string) => changes().get(bareJid(chat)) ?? []

/** Applies the change, and keeps it for `repeatChanges`. */
export function applyChange(chat: string, change: Change): void {
  const others = changesOf(chat).filter(({ id }) => id !== change.id)
  changes().set(bareJid(chat), [...others, change].slice(-KEPT_PER_CHAT))
  change.apply()
}

/** An archive is read backwards: an older page brings messages as they were before what is known to have changed them. */
export function repeatChanges(chat: string, targetIds: ReadonlySet<string>): void {
  const known = changesOf(chat).filter(({ targetId }) => targetIds.has(targetId))
  for (const change of known.toSorted((a, b) => a.ts - b.ts)) change.apply()
}

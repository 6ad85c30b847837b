import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { noteStanding } from '@/core/session/standing'
import { noteVisit } from '@/core/session/unread'

const anchors = perAccount(() => new Map<string, number>())

/** The chats whose messages are on the page. */
const shown = new Set<{ chat: string }>()

/** The user is in the chat until the answer is called. */
export function noteShown(jid: string): () => void {
  const list = { chat: bareJid(jid) }
  shown.add(list)
  return () => void shown.delete(list)
}

/** Keeps how many messages of a chat were unread just before it is opened. They are until the user sees them. */
export function rememberUnreadAnchor(jid: string, count: number): void {
  // Whoever presses the open chat or its notification once more hasn't left: what he had missed stays the same.
  if ([...shown].some(({ chat }) => chat === bareJid(jid))) return
  noteVisit(useSession.getState().jid ?? '', jid)
  if (count === 0) return
  anchors().set(bareJid(jid), count)
  noteStanding(jid, () => undefined)
}

/** The remembered count, once; 0 without one. */
export function takeUnreadAnchor(jid: string): number {
  const key = bareJid(jid)
  const count = anchors().get(key) ?? 0
  anchors().delete(key)
  return count
}

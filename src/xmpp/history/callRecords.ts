import { withinShares } from '@/core/fairShares'
import { conversationKey } from '@/core/jid'
import { log } from '@/core/log/logger'
import { changeRecord } from '@/core/recordDatabase'
import type { ChatMessage } from '@/core/session/chatMessage'
import { type Chats, readMessages } from '@/xmpp/history/storedMessage'

/*
 * Where no shell stores the history, the archive brings the messages back. Missed calls aren't in any archive: the
 * browser stores the notes about them.
 */

const KEPT = 200

const recordKey = (account: string) => `tremzorchat-calls:${account}`
const chatKeyOf = ({ from, to }: ChatMessage) => conversationKey(from, to)

/** The kept notes of an account by chat. Never rejects. */
export async function readCalls(account: string): Promise<Chats> {
  let stored: unknown
  try {
    await changeRecord(recordKey(account), (record) => void (stored = record))
  } catch (error) {
    log.warn('history', 'missed calls not read', error)
  }
  const chats: Record<string, ChatMessage[]> = {}
  for (const call of readMessages(stored)) (chats[chatKeyOf(call)] ??= []).push(call)
  return chats
}

/** Keeps what the account's chats have got since `before`, and forgets what was deleted from them. */
export function keepCalls(account: string, before: Chats, now: Chats): void {
  const changed = Object.keys({ ...before, ...now }).filter((chatKey) => before[chatKey] !== now[chatKey])
  const callsIn = (chats: Chats) => changed.flatMap((key) => (chats[key] ?? []).filter(({ callEvent }) => callEvent))
  const [were, are] = [callsIn(before), callsIn(now)]
  const has = (calls: readonly ChatMessage[], { id }: ChatMessage) => calls.some((call) => call.id === id)
  const added = are.filter((call) => !has(were, call))
  const removed = changed.filter((chatKey) => !now[chatKey])
  if (!added.length && !removed.length && were.every((call) => has(are, call))) return
  changeRecord(recordKey(account), (stored) => {
    const others = readMessages(stored).filter(
      (call) => !has(were, call) && !has(added, call) && !removed.includes(chatKeyOf(call)),
    )
    const calls = [...others, ...are].toSorted((a, b) => a.ts - b.ts)
    return withinShares(calls, KEPT, chatKeyOf)
  }).catch((error: unknown) => log.warn('history', 'missed calls not kept', error))
}

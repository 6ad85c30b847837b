import { type ChatPrefEntry, isOfReading } from '@/core/chatprefs/chatPrefEntry'
import { readStoredState, storedForm } from '@/core/observableStore'
import { holdItem } from '@/core/storedItem'

type Entries = Readonly<Record<string, ChatPrefEntry>>

const keyOf = (account: string) => `tremzor.readStates.${account}`

const part = (entries: Entries, reading: boolean): Entries =>
  Object.fromEntries(
    Object.entries(entries).map(([jid, entry]) => [
      jid,
      Object.fromEntries(Object.entries(entry).filter(([name]) => isOfReading(name) === reading)),
    ]),
  )

/** Puts away how far an account has read. */
export const keepReading = (account: string, entries: Entries): unknown =>
  holdItem(keyOf(account), storedForm(part(entries, true)))

/** Does so with one account, and brings what the other one left here. */
export function changeReader(entries: Entries, from: string, to: string): Record<string, ChatPrefEntry> {
  keepReading(from, entries)
  const decided = part(entries, false)
  const own = part((readStoredState(keyOf(to)) ?? {}) as Entries, true)
  const chats = new Set([...Object.keys(decided), ...Object.keys(own)])
  return Object.fromEntries([...chats].map((jid) => [jid, { ...decided[jid], ...own[jid] }]))
}

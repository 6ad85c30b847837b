import { readStoredList, writeStoredList } from '@/core/storedList'

/*
 * Where no shell stores the history, only the list of chat partners survives a reload. The archive has the rest.
 */

const KEPT = 500

const storageKey = (account: string) => `tremzorchat-chats:${account}`

export const rememberedChats = (account: string): string[] => readStoredList(storageKey(account))

export function rememberChats(account: string, begun: readonly string[], removed: readonly string[]): void {
  if (!begun.length && !removed.length) return
  const others = rememberedChats(account).filter((peer) => !begun.includes(peer) && !removed.includes(peer))
  writeStoredList(storageKey(account), [...others, ...begun].slice(-KEPT))
}

import { readStoredList, writeStoredList } from '@/core/storedList'

const KEPT = 500

/**
 * Notes the archive ids of incoming messages, and answers those that are new to this device. Unread counts survive a
 * reload; where the messages aren't stored, the archive would report them as new again.
 */
export function noteHeard(account: string, archiveIds: readonly string[]): ReadonlySet<string> {
  const key = `tremzorchat-heard:${account}`
  const before = new Set(archiveIds.length ? readStoredList(key) : [])
  const news = new Set(archiveIds.filter((id) => !before.has(id)))
  if (news.size) writeStoredList(key, [...before, ...news].filter(Boolean).slice(-KEPT))
  return news
}

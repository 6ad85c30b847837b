import { readStoredList, writeStoredList } from '@/core/storedList'

const KEPT = 500

/**
 * Notes the archive ids of incoming messages, and answers those that this device hears for the first time. Unread
 * counts outlive a page; where the messages don't, the archive would bring them as news once more.
 */
export function noteHeard(account: string, archiveIds: readonly string[]): ReadonlySet<string> {
  const key = `tremzorchat-heard:${account}`
  const before = new Set(archiveIds.length ? readStoredList(key) : [])
  const news = new Set(archiveIds.filter((id) => !before.has(id)))
  if (news.size) writeStoredList(key, [...before, ...news].filter(Boolean).slice(-KEPT))
  return news
}

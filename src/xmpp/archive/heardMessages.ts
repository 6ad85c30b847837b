import { readStoredList, writeStoredList } from '@/core/storedList'

const KEPT = 500

/** Notes calls that the archive holds, and answers those that are new to this device: it tells of them again. */
export function noteHeard(account: string, archiveIds: readonly string[]): ReadonlySet<string> {
  const key = `tremzorchat-heard:${account}`
  const before = new Set(archiveIds.length ? readStoredList(key) : [])
  const news = new Set(archiveIds.filter((id) => !before.has(id)))
  if (news.size) writeStoredList(key, [...before, ...news].filter(Boolean).slice(-KEPT))
  return news
}

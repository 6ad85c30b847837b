import { bareJid } from '@/core/jid'
import { holdItem, parseItem } from '@/core/storedItem'

/** How far this device has read the account's archive. */
interface ArchiveSyncPoint {
  lastId?: string
  /** Milliseconds. */
  lastTs?: number
  /** Set by the catch-up, which stores messages in the archive's order. */
  archiveOnly?: boolean
  /** The device whose keys the messages were read with. Earlier versions kept none. */
  device?: number
}

const key = (account: string) => `tremzorchat-mam-sync:${bareJid(account)}`

export function loadArchiveSyncPoint(account: string): ArchiveSyncPoint {
  const { lastId, lastTs, archiveOnly, device } = (parseItem(key(account)) ?? {}) as Record<string, unknown>
  return {
    ...(typeof lastId === 'string' && lastId && { lastId }),
    ...(typeof lastTs === 'number' && Number.isFinite(lastTs) && { lastTs }),
    ...(archiveOnly === true && { archiveOnly }),
    ...(Number.isSafeInteger(device) && { device: device as number }),
  }
}

/** Where nothing can be stored, it holds as long as the page is open: a long catch-up goes on from there. */
export const saveArchiveSyncPoint = (account: string, point: ArchiveSyncPoint): void =>
  void holdItem(key(account), JSON.stringify(point))

/** Never goes back in time; null when there is nothing to write. */
export function mergeArchiveSyncPoints(old: ArchiveSyncPoint, next: ArchiveSyncPoint): ArchiveSyncPoint | null {
  if (!old.lastId && !old.lastTs && !next.lastId && !next.lastTs) return null
  const oldTs = old.lastTs ?? 0
  const nextTs = next.lastTs ?? 0
  const lastId = nextTs < oldTs ? old.lastId : (next.lastId ?? old.lastId)
  const lastTs = Math.max(oldTs, nextTs)
  return { ...(lastId && { lastId }), ...(lastTs && { lastTs }) }
}

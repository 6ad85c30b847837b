import { bareJid } from '@/core/jid'
import { isRecord, recordOf } from '@/core/json'
import { holdItem, parseItem } from '@/core/storedItem'
import { encryption } from '@/xmpp/ports'

interface ArchivePoint {
  lastId?: string
  /** Milliseconds. */
  lastTs?: number
}

/** Before the first text that waits for the user's word on its device. Earlier versions noted one for all devices. */
export interface WaitingPoint extends ArchivePoint {
  author?: string
  writer?: number
}

/** How far this device has read the account's archive. */
interface ArchiveSyncPoint extends ArchivePoint {
  /** One for each device. Missing in records of earlier versions. */
  waiting?: readonly WaitingPoint[]
  /** Set by the catch-up, which stores messages in the archive's order. */
  archiveOnly?: boolean
  /** The device whose keys the messages were read with. Earlier versions kept none. */
  device?: number
}

const key = (account: string) => `tremzorchat-mam-sync:${bareJid(account)}`

const readPoint = ({ lastId, lastTs }: Record<string, unknown>): ArchivePoint => ({
  ...(typeof lastId === 'string' && lastId && { lastId }),
  ...(typeof lastTs === 'number' && Number.isFinite(lastTs) && { lastTs }),
})

const readWaiting = (value: Record<string, unknown>): WaitingPoint => ({
  ...readPoint(value),
  ...(typeof value.author === 'string' && { author: value.author }),
  ...(Number.isSafeInteger(value.writer) && { writer: value.writer as number }),
})

export function loadArchiveSyncPoint(account: string): ArchiveSyncPoint {
  const stored = recordOf(parseItem(key(account)))
  const { archiveOnly, device, waiting } = stored
  return {
    ...readPoint(stored),
    ...(isRecord(waiting) && { waiting: [readPoint(waiting)] }),
    ...(Array.isArray(waiting) && { waiting: waiting.filter(isRecord).map(readWaiting) }),
    ...(archiveOnly === true && { archiveOnly }),
    ...(Number.isSafeInteger(device) && { device: device as number }),
  }
}

/** Where nothing can be stored, it holds as long as the page is open: a long catch-up goes on from there. */
export const saveArchiveSyncPoint = (account: string, point: ArchiveSyncPoint): void =>
  void holdItem(key(account), JSON.stringify(point))

let timesSetBack = 0
/** Whoever reads meanwhile must not save how far he has come. */
export const timesArchiveSetBack = (): number => timesSetBack
/** Something since the sync point must be read again. */
export const setArchiveBack = (): void => {
  timesSetBack++
}

const isAwaited = ({ author, writer }: WaitingPoint): boolean =>
  author !== undefined && writer !== undefined && encryption.awaitsDecision(author, writer)

/** The user has decided on a device: what waited for that is read again. Others, which may wait for years, wait on. */
export function readWaitingAgain(account: string): void {
  const { waiting = [], archiveOnly, device } = loadArchiveSyncPoint(account)
  const [first] = waiting.filter((point) => !isAwaited(point)).toSorted((a, b) => (a.lastTs ?? 0) - (b.lastTs ?? 0))
  if (!first) return
  setArchiveBack()
  const { lastId, lastTs } = first
  saveArchiveSyncPoint(account, { lastId, lastTs, archiveOnly, device, waiting: waiting.filter(isAwaited) })
}

/** Never goes back in time; null when there is nothing to write. */
export function mergeArchiveSyncPoints(old: ArchiveSyncPoint, next: ArchiveSyncPoint): ArchiveSyncPoint | null {
  if (!old.lastId && !old.lastTs && !next.lastId && !next.lastTs) return null
  const oldTs = old.lastTs ?? 0
  const nextTs = next.lastTs ?? 0
  const lastId = nextTs < oldTs ? old.lastId : (next.lastId ?? old.lastId)
  const lastTs = Math.max(oldTs, nextTs)
  return { ...(lastId && { lastId }), ...(lastTs && { lastTs }) }
}

import { useEffect, useMemo, useSyncExternalStore } from 'react'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { fetchDeviceList, keysLearned } from '@/crypto/manager/deviceLists'
import { onOmemoRepairChange } from '@/crypto/manager/omemoManager'
import { type ReadingGap, readingGapOf } from '@/crypto/manager/readingGap'
import { isReady } from '@/crypto/manager/readiness'

export const WHY_UNREAD: Readonly<Record<Exclude<ReadingGap, 'newDevice' | 'refusedOne'>, string>> = {
  noKeys: 'ещё не входил в программу',
  hiddenKeys: 'добавьте друг друга в контакты',
  silent: 'ключи не загружаются',
  refused: 'вы не доверяете устройствам',
}

function onNews(listener: () => void): () => void {
  const undo = [keysLearned.subscribe(listener), useSettings.subscribe(listener)]
  return () => undo.forEach((stop) => stop())
}

/** Who of these people doesn't read what is encrypted for them, or not everywhere, by bare address. */
export function useReadingGaps(people: ReadonlySet<string>): ReadonlyMap<string, ReadingGap> {
  const known = useSyncExternalStore(onNews, () => [...people].map((jid) => readingGapOf(jid) ?? '').join())
  return useMemo(() => {
    const gaps = known.split(',') as (ReadingGap | '')[]
    return new Map([...people].flatMap((jid, place) => (gaps[place] ? [[jid, gaps[place]] as const] : [])))
  }, [people, known])
}

/** Whether lists of devices can be read: the server is there, and so are the keys. */
export function useCanReadLists(): boolean {
  const online = useSession((session) => session.conn === 'online')
  return useSyncExternalStore(onOmemoRepairChange, isReady) && online
}

/** Reads the device lists of these people, so that the gaps are known before the first message. */
export function useFreshDeviceLists(people: ReadonlySet<string>): void {
  const canRead = useCanReadLists()
  useEffect(() => {
    if (canRead) for (const jid of people) fetchDeviceList(jid).catch(() => {}) // the next message reads it
  }, [people, canRead])
}

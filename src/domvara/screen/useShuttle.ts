import { useEffect, useState, useSyncExternalStore } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { getShuttleMediaState, type ShuttleMediaState, subscribeShuttleMediaState } from '@/domvara/state/mediaState'
import type { ShuttleState } from '@/domvara/state/records'
import type { RecordStore } from '@/domvara/state/recordStore'
import { getShuttleState, subscribeShuttleState } from '@/domvara/state/shuttleState'

type Readable<S> = Pick<RecordStore<S>, 'get' | 'subscribe'>

/** Draws anew only when what `select` takes of the record is another. */
export function useRecord<S, T>({ get, subscribe }: Readable<S>, select: (record: S) => T): T {
  const read = useShallow(select)
  return useSyncExternalStore(subscribe, () => read(get()))
}

const shuttle: Readable<ShuttleState> = { get: getShuttleState, subscribe: subscribeShuttleState }
const media: Readable<ShuttleMediaState> = { get: getShuttleMediaState, subscribe: subscribeShuttleMediaState }

export const useShuttle = <T>(select: (state: ShuttleState) => T): T => useRecord(shuttle, select)
export const useShuttleMedia = <T>(select: (state: ShuttleMediaState) => T): T => useRecord(media, select)

const TICK_MS = 250

/** Draws anew as time goes by. */
export function useTicks(runs = true): void {
  const [, tick] = useState(0)
  useEffect(() => {
    if (!runs) return undefined
    const timer = setInterval(() => tick((count) => count + 1), TICK_MS)
    return () => clearInterval(timer)
  }, [runs])
}

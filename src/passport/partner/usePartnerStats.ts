import { useEffect, useState, useSyncExternalStore } from 'react'
import { onAnnounced } from '@/core/appBus'
import { useSettings } from '@/core/settings/settingsStore'
import { subscribePassportContext } from '@/passport/binding/passportContext'
import { fetchPartnerStats, partnerIdentity, type PartnerStats } from '@/passport/partner/fetchPartnerStats'
import type { PartnerDays, PartnerSnapshot } from '@/passport/partner/partnerSnapshot'

/** Follows whose figures are shown: whatever is under way for another one is dropped. */
export const usePartnerIdentity = (): string => useSyncExternalStore(subscribePassportContext, partnerIdentity)

const snapshotStats = (data: PartnerSnapshot, days: PartnerDays): PartnerStats =>
  data.period.days === days
    ? { status: 'ready', data }
    : { status: 'unavailable', note: 'Для этого периода снимок не загружен.' }

/** The statistics of a period; nothing while they load. With a snapshot at hand nobody is asked. */
export function usePartnerStats(
  identity: string,
  days: PartnerDays,
  snapshot?: PartnerSnapshot,
): { stats?: PartnerStats; reload: () => void } {
  const [reloads, setReloads] = useState(0)
  const [loaded, setLoaded] = useState<{ of: string; stats: PartnerStats }>()
  const wanted = JSON.stringify([identity, days, reloads])
  useEffect(() => {
    if (snapshot) return undefined
    const abort = new AbortController()
    void fetchPartnerStats(useSettings.getState().passportRelayUrl, days, abort.signal).then((stats) => {
      if (!abort.signal.aborted) setLoaded({ of: wanted, stats })
    })
    return () => abort.abort()
  }, [wanted, days, snapshot])
  const reload = () => setReloads((count) => count + 1)
  useEffect(() => {
    const undo = [onAnnounced('tremzor-passport-context', reload), onAnnounced('tremzor-passport-snapshot', reload)]
    return () => {
      for (const stop of undo) stop()
    }
  }, [])
  const stats = loaded?.of === wanted ? loaded.stats : undefined
  return { stats: snapshot ? snapshotStats(snapshot, days) : stats, reload }
}

import { useEffect, useState, useSyncExternalStore } from 'react'
import { useSettings } from '@/core/settings/settingsStore'
import { subscribePassportContext } from '@/passport/binding/passportContext'
import { fetchPartnerStats, partnerIdentity, type PartnerStats } from '@/passport/partner/fetchPartnerStats'
import type { PartnerDays } from '@/passport/partner/partnerSnapshot'

/** Follows whose figures are shown: whatever is under way for another one is dropped. */
export const usePartnerIdentity = (): string => useSyncExternalStore(subscribePassportContext, partnerIdentity)

/** The statistics of a period; nothing while they load. */
export function usePartnerStats(identity: string, days: PartnerDays): { stats?: PartnerStats; reload: () => void } {
  const [reloads, setReloads] = useState(0)
  const [loaded, setLoaded] = useState<{ of: string; stats: PartnerStats }>()
  const wanted = JSON.stringify([identity, days, reloads])
  useEffect(() => {
    const abort = new AbortController()
    void fetchPartnerStats(useSettings.getState().passportRelayUrl, days, abort.signal).then((stats) => {
      if (!abort.signal.aborted) setLoaded({ of: wanted, stats })
    })
    return () => abort.abort()
  }, [wanted, days])
  return { stats: loaded?.of === wanted ? loaded.stats : undefined, reload: () => setReloads(reloads + 1) }
}

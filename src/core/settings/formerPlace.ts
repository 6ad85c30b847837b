import { keepItemAnyway } from '@/core/keptStorage'
import { readStoredState } from '@/core/observableStore'
import { readItem } from '@/core/storedItem'

/*
 * Until the end of 2026 the settings said whether the device shows its user's place, and to whom. They forget that with
 * their first change, at the start already, while whoever takes it over loads later.
 */
export const FORMER_PLACE = 'tremzor.geoBefore'

const { geoShare, geoDeny, geoSeenBy } = readStoredState('tremzorchat-settings') ?? {}
if (geoShare !== undefined && readItem(FORMER_PLACE) === null)
  keepItemAnyway(FORMER_PLACE, JSON.stringify({ geoShare, geoDeny, geoSeenBy }))

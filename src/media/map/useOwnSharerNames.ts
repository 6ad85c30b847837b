import { useGeoSession } from '@/media/location/geoSession'
import { isSilentElsewhere, ownSharers, useOwnSharers } from '@/media/location/ownDevices'
import { usePlaceChoice } from '@/media/location/placeChoice'
import { useNow } from '@/media/map/useNow'

/** The user's other devices that show his place. Where none does, nothing is drawn anew all day. */
export function useOwnSharerNames(): string[] {
  const seen = useOwnSharers()
  return ownSharers(seen, useNow(Object.keys(seen).length > 0))
}

/** Whether none of them does, as far as can be known. */
export const useSilentElsewhere = (): boolean => isSilentElsewhere(useOwnSharers(), useNow())

/** The chat that sees his place by a GPS link, or an empty text. */
export const useLinkedViewer = (): string => useGeoSession((link) => (link?.mySharing ? link.peer : ''))

/** Whether any of the user's devices shows his place to anybody, this one included. */
export function useIsPlaceShown(): boolean {
  const share = usePlaceChoice(({ geoShare }) => geoShare)
  const isLinked = useLinkedViewer() !== ''
  return useOwnSharerNames().length > 0 || share || isLinked
}

import { isSilentElsewhere, ownSharers, useOwnSharers } from '@/media/location/ownDevices'
import { usePlaceChoice } from '@/media/location/placeChoice'
import { useNow } from '@/media/map/useNow'

/** The user's other devices that show his place. */
export const useOwnSharerNames = (): string[] => ownSharers(useOwnSharers(), useNow())

/** Whether none of them does, as far as can be known. */
export const useSilentElsewhere = (): boolean => isSilentElsewhere(useOwnSharers(), useNow())

/** Whether any of the user's devices shows his place, this one included. */
export function useIsPlaceShown(): boolean {
  const share = usePlaceChoice(({ geoShare }) => geoShare)
  return useOwnSharerNames().length > 0 || share
}

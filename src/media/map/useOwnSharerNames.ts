import { isSilentElsewhere, ownSharers, useOwnSharers } from '@/media/location/ownDevices'
import { useNow } from '@/media/map/useNow'

/** The user's other devices that show his place. */
export const useOwnSharerNames = (): string[] => ownSharers(useOwnSharers(), useNow())

/** Whether none of them does, as far as can be known. */
export const useSilentElsewhere = (): boolean => isSilentElsewhere(useOwnSharers(), useNow())

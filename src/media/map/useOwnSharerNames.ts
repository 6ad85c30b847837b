import { useChatName } from '@/core/chatprefs/chatName'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import { useRosterPeople } from '@/core/session/contactOf'
import { useGeoSession } from '@/media/location/geoSession'
import { isSilentElsewhere, ownSharers, useOwnSharers } from '@/media/location/ownDevices'
import { isTicked, usePlaceChoice } from '@/media/location/placeChoice'
import { useNow } from '@/media/map/useNow'
import { currentCabin } from '@/media/ports'

/** The user's other devices that show his place. Where none does, nothing is drawn anew all day. */
export function useOwnSharerNames(): string[] {
  const seen = useOwnSharers()
  return ownSharers(seen, useNow(Object.keys(seen).length > 0))
}

/** Whether none of them does, as far as can be known. */
export const useSilentElsewhere = (): boolean => isSilentElsewhere(useOwnSharers(), useNow())

/** The chat that sees his place by a GPS link, or an empty text. */
export const useLinkedViewer = (): string => useGeoSession((link) => (link?.mySharing ? link.peer : ''))

/** Who sees his place while this device shows it. */
export function useViewerNames(): string[] {
  const choice = usePlaceChoice()
  const linked = useLinkedViewer()
  const linkedName = useChatName(linked)
  const { displayName } = useChatPrefs()
  const people = useRosterPeople().filter(({ jid }) => isTicked(choice, bareJid(jid)) && bareJid(jid) !== linked)
  return [
    ...people.map((person) => displayName(person)),
    ...(linked ? [linkedName] : []),
    ...(currentCabin() ? ['люди в вашей каюте'] : []),
  ]
}

/** Whether any of the user's devices shows his place to anybody, this one included. */
export function useIsPlaceShown(): boolean {
  const share = usePlaceChoice(({ geoShare }) => geoShare)
  const isLinked = useLinkedViewer() !== ''
  return useOwnSharerNames().length > 0 || share || isLinked
}

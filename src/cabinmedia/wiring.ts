import { handleMucCallPresence } from '@/cabinmedia/presence/readRoomVoice'
import { voicePresenceChildren } from '@/cabinmedia/presence/sendCabinPresence'
import { cabinPresence } from '@/xmpp/ports'

/** Plugs the voices, cameras and screens of cabins into the rest. */
export function wireCabinMedia(): void {
  cabinPresence.voiceExtras.connect(voicePresenceChildren)
  cabinPresence.handle.connect(handleMucCallPresence)
}

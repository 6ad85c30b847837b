import { leaveForPersonalCall, leaveWithCabin, takeMeshIq } from '@/cabinmedia/meshDoor'
import { handleMucCallPresence } from '@/cabinmedia/presence/readRoomVoice'
import { voicePresenceChildren } from '@/cabinmedia/presence/sendCabinPresence'
import { leaveRoomVoice } from '@/calls/ports'
import { cabinPresence, callIqTakers, leaveCabinCall } from '@/xmpp/ports'

/** Plugs the voices, cameras and screens of cabins into the rest. */
export function wireCabinMedia(): void {
  cabinPresence.voiceExtras.connect(voicePresenceChildren)
  cabinPresence.handle.connect(handleMucCallPresence)
  callIqTakers.join(takeMeshIq)
  leaveCabinCall.connect(leaveWithCabin)
  leaveRoomVoice.connect(leaveForPersonalCall)
}

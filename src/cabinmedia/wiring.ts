import { leaveForPersonalCall, leaveWithCabin, stopRoomScreens, takeMeshIq, takeScreenIq } from '@/cabinmedia/meshDoor'
import { handleMucCallPresence } from '@/cabinmedia/presence/readRoomVoice'
import { voicePresenceChildren } from '@/cabinmedia/presence/sendCabinPresence'
import { leaveRoomVoice } from '@/calls/ports'
import { cabinPresence, callIqTakers, leaveCabinCall, stopCabinScreenShare } from '@/xmpp/ports'

/** Plugs the voices, cameras and screens of cabins into the rest. */
export function wireCabinMedia(): void {
  cabinPresence.voiceExtras.connect(voicePresenceChildren)
  cabinPresence.handle.connect(handleMucCallPresence)
  callIqTakers.join(takeScreenIq)
  callIqTakers.join(takeMeshIq)
  stopCabinScreenShare.connect(stopRoomScreens)
  leaveCabinCall.connect(leaveWithCabin)
  leaveRoomVoice.connect(leaveForPersonalCall)
}

import type { CallCabins } from '@/callui/ports'
import { inviteToRoom } from '@/cabins/invites/sendInvite'
import { whileRemoving } from '@/cabins/list/removeCabin'
import { cabinSession } from '@/cabins/ports'
import { createMusicRoom, destroyMusicRoom } from '@/cabins/rooms/createCabinRoom'
import { useSettings } from '@/core/settings/settingsStore'

/** A call of two that gets more people goes on in a cabin. */
export const roomForCall: CallCabins = {
  createMusicRoom,
  destroyMusicRoom: (room) => whileRemoving(room, () => destroyMusicRoom(room)),
  inviteToRoom: (room, name, account) => inviteToRoom(room, name, account),
  open: (room, name) => cabinSession.open(room, name),
  joinVoice: () => cabinSession.joinVoice({ listenOnly: useSettings.getState().cabinListenOnly }),
  snapshot: () => cabinSession.snapshot(),
}

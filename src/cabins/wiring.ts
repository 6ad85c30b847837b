import { roomPin } from '@/cabinmedia/ports'
import { authenticatedRoomInvite, readRoomInvite } from '@/cabins/invites/inviteEnvelope'
import { afterStart } from '@/core/afterStart'
import { isPlainRoomInvite, roomInvites } from '@/xmpp/ports'

/** Plugs the cabins into the rest. */
export function wireCabins(): void {
  roomInvites.authenticate.connect(authenticatedRoomInvite)
  roomInvites.keep.connect(async (...invite) => {
    const { handleEncryptedRoomInvite } = await import('@/cabins/invites/keepInvite')
    await handleEncryptedRoomInvite(...invite)
  })
  isPlainRoomInvite.connect((message) => readRoomInvite(message) !== null)
  roomPin.connect(async (room) => (await import('@/cabins/catalog/roomCatalog')).roomPin(room))
  afterStart.join(async () => (await import('@/cabins/rooms/unfinishedRooms')).watchForUnfinishedRooms())
}

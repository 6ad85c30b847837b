import { roomPin } from '@/cabinmedia/ports'
import { authenticatedRoomInvite, readRoomInvite } from '@/cabins/invites/inviteEnvelope'
import { bindSpaceHeadAccount, forgetMasterPassword } from '@/cabins/head/masterPassword'
import { isCabinModStanza } from '@/cabins/moderation/moderationDoor'
import { afterStart } from '@/core/afterStart'
import { isPlainRoomInvite, messageTakers, roomInvites, spaceHead } from '@/xmpp/ports'

/** Plugs the cabins into the rest. */
export function wireCabins(): void {
  roomInvites.authenticate.connect(authenticatedRoomInvite)
  roomInvites.keep.connect(async (...invite) => {
    const { handleEncryptedRoomInvite } = await import('@/cabins/invites/keepInvite')
    await handleEncryptedRoomInvite(...invite)
  })
  isPlainRoomInvite.connect((message) => readRoomInvite(message) !== null)
  messageTakers.join(isCabinModStanza)
  spaceHead.bindAccount.connect(bindSpaceHeadAccount)
  spaceHead.forgetMasterPassword.connect(forgetMasterPassword)
  roomPin.connect(async (room) => (await import('@/cabins/catalog/roomCatalog')).roomPin(room))
  afterStart.join(async () => (await import('@/cabins/rooms/unfinishedRooms')).watchForUnfinishedRooms())
  afterStart.join(async () => (await import('@/cabins/list/watchCabins')).watchCabins())
}

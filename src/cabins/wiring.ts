import { roomPin } from '@/cabinmedia/ports'
import { afterStart } from '@/core/afterStart'

/** Plugs the cabins into the rest. */
export function wireCabins(): void {
  roomPin.connect(async (room) => (await import('@/cabins/catalog/roomCatalog')).roomPin(room))
  afterStart.join(async () => (await import('@/cabins/rooms/unfinishedRooms')).watchForUnfinishedRooms())
}

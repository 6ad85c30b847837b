import type { RoomCallSnapshot } from '@/cabinmedia/voice/roomCallSnapshot'
import { observableStore } from '@/core/observableStore'

/** What the screens know of a group's call. The first load brings only this; cabins have screens of their own. */
export const useGroupCall = observableStore<{ call: RoomCallSnapshot | null; minimized: boolean }>(() => ({
  call: null,
  minimized: false,
}))

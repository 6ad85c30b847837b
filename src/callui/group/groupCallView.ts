import type { RoomCallSnapshot } from '@/cabinmedia/voice/roomCallSnapshot'
import { observableStore } from '@/core/observableStore'

/** To whoever talks in a group, and presses his way into another voice. */
export const ENDS_GROUP_CALL = 'Групповой звонок в другом чате завершится. Войти?'

/** What the screens know of a group's call. The first load brings only this; cabins have screens of their own. */
export const useGroupCall = observableStore<{ call: RoomCallSnapshot | null; minimized: boolean }>(() => ({
  call: null,
  minimized: false,
}))

import { confirmLeave, declineEntry, join, stayIn } from '@/cabins/list/enterCabin'
import { create } from '@/cabins/list/newCabin'
import { refresh } from '@/cabins/list/refreshCabins'
import { remove } from '@/cabins/list/removeCabin'
import { type Asker, cabinSession } from '@/cabins/ports'
import { useSettings } from '@/core/settings/settingsStore'

/**
 * What people do with cabins. Whatever fails rejects with what the user should read. `useCabinSnapshot` shows what
 * came of it, and `cabinSession` leads the open cabin: its microphone, its sound, its music.
 */
export const cabinList = {
  refresh,
  create,
  join,
  stayIn,
  remove,
  confirmLeave,
  declineEntry,
  /** False when the user stays. */
  leave: (ask?: Asker): Promise<boolean> => cabinSession.leaveCabin(ask),
  /** From the next entry into a voice on. */
  setListenOnly: (on: boolean): void => useSettings.getState().patch({ cabinListenOnly: on }),
}

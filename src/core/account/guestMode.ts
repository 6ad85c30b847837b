import { observableStore } from '@/core/observableStore'
import { readItem, writeItem } from '@/core/storedItem'

const STORAGE_KEY = 'tremzor.guest'

/** Whether the program is used without an account. */
export const useGuestMode = observableStore<boolean>(() => readItem(STORAGE_KEY) === '1')

export function setGuestMode(on: boolean): void {
  writeItem(STORAGE_KEY, on ? '1' : null) // where nothing can be stored, it holds until the page is closed
  useGuestMode.setState(on, true)
}

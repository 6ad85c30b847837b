import { readItem, writeItem } from '@/core/storedItem'

const STORAGE_KEY = 'tremzor-device-readiness-dismissed-v1'

/** Holds for this run where nothing can be stored. */
let dismissed = false

/** Whether the user has seen enough of the reminder at the start. */
export const readinessDismissed = (): boolean => dismissed || readItem(STORAGE_KEY) === 'yes'

export function dismissReadiness(): void {
  dismissed = true
  writeItem(STORAGE_KEY, 'yes') // if not, it comes again at the next start
}

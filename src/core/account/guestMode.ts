import { observableStore } from '@/core/observableStore'

const STORAGE_KEY = 'tremzor.guest'

function stored(): boolean {
  try {
    return localStorage.getItem(STORAGE_KEY) === '1'
  } catch {
    return false
  }
}

/** Whether the program is used without an account. */
export const useGuestMode = observableStore<boolean>(stored)

export function setGuestMode(on: boolean): void {
  try {
    if (on) localStorage.setItem(STORAGE_KEY, '1')
    else localStorage.removeItem(STORAGE_KEY)
  } catch {
    // until the page is closed, then
  }
  useGuestMode.setState(on, true)
}

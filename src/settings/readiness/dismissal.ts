const STORAGE_KEY = 'tremzor-device-readiness-dismissed-v1'

/** Holds for this run where nothing can be stored. */
let dismissed = false

/** Whether the user has seen enough of the reminder at the start. */
export function readinessDismissed(): boolean {
  try {
    return dismissed || localStorage.getItem(STORAGE_KEY) === 'yes'
  } catch {
    return dismissed
  }
}

export function dismissReadiness(): void {
  dismissed = true
  try {
    localStorage.setItem(STORAGE_KEY, 'yes')
  } catch {
    // until the next start, then
  }
}

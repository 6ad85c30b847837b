import { type LocalErrorArea, reportLocalError } from '@/core/log/errorJournal'
import { detectPlatform } from '@/core/platform/detect'

/** Opens a bot or a site of the space. */
export function openHubLink(area: LocalErrorArea, address: string): void {
  try {
    // With "noopener" the answer would be nothing even when the window opened.
    const opened = window.open(address, '_blank')
    if (opened) opened.opener = null
    else if (detectPlatform() === 'web') reportLocalError(area, 'external')
  } catch {
    reportLocalError(area, 'external')
  }
}

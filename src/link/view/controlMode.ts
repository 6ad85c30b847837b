import { keepItem } from '@/core/keptStorage'

/** touchpad: a finger moves the pointer from where it is; direct: it is the pointer; pan: it moves the picture. */
export type LinkControlMode = 'touchpad' | 'direct' | 'pan'

const LINK_CONTROL_MODE_KEY = 'tremzor.link.controlMode' // of the device, whoever is signed in

export function readLinkControlMode(isMobile: boolean): LinkControlMode {
  let stored: string | null = null
  try {
    stored = localStorage.getItem(LINK_CONTROL_MODE_KEY)
  } catch {
    // A refused storage holds nothing.
  }
  if (stored === 'touchpad' || stored === 'direct' || stored === 'pan') return stored
  return isMobile ? 'touchpad' : 'direct'
}

export function storeLinkControlMode(mode: LinkControlMode): void {
  try {
    keepItem(LINK_CONTROL_MODE_KEY, mode)
  } catch {
    // It holds for this session only.
  }
}

import { keepItem } from '@/core/keptStorage'
import { readItem } from '@/core/storedItem'

/** touchpad: a finger moves the pointer from where it is; direct: it is the pointer; pan: it moves the picture. */
export type LinkControlMode = 'touchpad' | 'direct' | 'pan'

const LINK_CONTROL_MODE_KEY = 'tremzor.link.controlMode' // of the device, whoever is signed in

export function readLinkControlMode(isMobile: boolean): LinkControlMode {
  const stored = readItem(LINK_CONTROL_MODE_KEY)
  if (stored === 'touchpad' || stored === 'direct' || stored === 'pan') return stored
  return isMobile ? 'touchpad' : 'direct'
}

/** Where nothing can be stored, it holds for this session only. */
export const storeLinkControlMode = (mode: LinkControlMode): void => void keepItem(LINK_CONTROL_MODE_KEY, mode)

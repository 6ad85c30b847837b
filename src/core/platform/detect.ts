import { platformBridge } from '@/core/platform/bridgeTypes'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'

export type PlatformKind = 'desktop' | 'android' | 'web'

/** Outside the web build, a page without a shell runs as the Android app does. */
export function detectPlatform(): PlatformKind {
  const shell = platformBridge()?.platform
  if (shell === 'win32') return 'desktop'
  if (shell === 'android' || isNativeAndroid()) return 'android'
  return __WEB_SHELL__ ? 'web' : 'android'
}

const matches = (query: string) => window.matchMedia(query).matches

export function looksLikePhone(): boolean {
  if (typeof window === 'undefined') return false
  try {
    const { innerWidth: width, innerHeight: height } = window
    if (matches('(max-width: 920px)') || width <= 920) return true
    if (!matches('(pointer: coarse)')) return false
    return matches('(display-mode: standalone)') || Math.min(width, height) < 500 || width < 1100
  } catch {
    return false
  }
}

export function isMobileShell(): boolean {
  const platform = detectPlatform()
  return platform === 'android' || (platform === 'web' && looksLikePhone())
}

/** The keyboard is on the screen, and has fewer keys. A narrow window of a computer isn't a phone in this. */
export const typesOnScreen = (): boolean => isMobileShell() && matches('(pointer: coarse)')

export function isCompactDesktopWindow(): boolean {
  return detectPlatform() === 'desktop' && matches('(max-width: 680px)')
}

/** The chat list and the open chat take turns: on phones and in small desktop windows. */
export function hasOnePane(): boolean {
  return isMobileShell() ? !matches('(min-width: 1024px) and (min-height: 640px)') : isCompactDesktopWindow()
}

/** Marks the root element for the style sheets; to be repeated on every resize. */
export function applyShellDataset(): void {
  const { dataset } = document.documentElement
  dataset.panes = hasOnePane() ? 'one' : 'two'
  dataset.platform = detectPlatform()
  if (isMobileShell()) dataset.mobile = '1'
  else delete dataset.mobile
}

import { readItem, writeItem } from '@/core/storedItem'

const DONE_KEY = 'tc_ios_home_done'

/** Whether the page runs from its icon on the home screen. */
export function isStandalone(): boolean {
  try {
    const { standalone } = navigator as { standalone?: boolean }
    return matchMedia('(display-mode: standalone)').matches || standalone === true
  } catch {
    return false
  }
}

/** An iPad calls itself a Macintosh, which has no touch screen. On both a page in a tab gets no pushes at all. */
export const isIos = (): boolean =>
  /iphone|ipad|ipod/i.test(navigator.userAgent) ||
  (/macintosh/i.test(navigator.userAgent) && navigator.maxTouchPoints > 1)

/** Other apps show pages too, but can't put them on the home screen. */
export const isInAppBrowser = (): boolean =>
  /fban|fbav|instagram|line\/|micromessenger|whatsapp|tiktok|snapchat|gsa\/|; wv\)/i.test(navigator.userAgent)

/** Where nothing can be stored, the invitation comes again. */
export const markIosHomeDone = (): void => void writeItem(DONE_KEY, '1')

export function iosHomeDone(): boolean {
  if (isStandalone()) {
    markIosHomeDone()
    return true
  }
  return readItem(DONE_KEY) === '1'
}

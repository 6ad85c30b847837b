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

export function markIosHomeDone(): void {
  try {
    localStorage.setItem(DONE_KEY, '1')
  } catch {
    // The invitation comes again.
  }
}

export function iosHomeDone(): boolean {
  if (isStandalone()) {
    markIosHomeDone()
    return true
  }
  try {
    return localStorage.getItem(DONE_KEY) === '1'
  } catch {
    return false
  }
}

/** `applyLook` keeps the root's attribute at the user's setting. */
const motionNow = () => document.documentElement.dataset.motion

export const isMotionOff = (): boolean => motionNow() === 'off'
export const isMotionLight = (): boolean => motionNow() === 'light'

/** The system's own wish for stillness. */
export const reducedMotion = (): MediaQueryList => matchMedia('(prefers-reduced-motion: reduce)')

/** Phones draw less: fewer particles, larger pixels. */
export const isMobileDevice = (): boolean => /android|iphone|ipad/i.test(navigator.userAgent)

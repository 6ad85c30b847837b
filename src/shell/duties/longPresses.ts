import { isIos } from '@/settings/install/installPlace'

const LONG_PRESS_MS = 500
const SLIP_PX = 10

/** iPhones tell a page of no long press: whatever has a menu hears of it here, as everywhere else from the system. */
export function reportLongPresses(): void {
  if (!isIos()) return
  let timer: ReturnType<typeof setTimeout> | undefined
  let start = { x: 0, y: 0 }
  let told = false
  const stop = () => clearTimeout(timer)
  const listening = { capture: true, passive: true }
  document.addEventListener(
    'touchstart',
    ({ touches, target }) => {
      stop()
      told = false
      if (touches.length !== 1) return
      const { clientX, clientY } = touches[0]!
      start = { x: clientX, y: clientY }
      timer = setTimeout(() => {
        // Its answer: somebody has a menu for it.
        told = !target?.dispatchEvent(
          new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX, clientY }),
        )
      }, LONG_PRESS_MS)
    },
    listening,
  )
  document.addEventListener(
    'touchmove',
    ({ touches }) => {
      const { clientX, clientY } = touches[0]!
      if (Math.hypot(clientX - start.x, clientY - start.y) > SLIP_PX) stop()
    },
    listening,
  )
  const end = (event: TouchEvent) => {
    stop()
    if (told && event.cancelable) event.preventDefault() // what opened the menu is no click
  }
  document.addEventListener('touchend', end, { capture: true, passive: false })
  document.addEventListener('touchcancel', stop, listening)
}

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { reportLongPresses } from '@/shell/duties/longPresses'

const menu = vi.fn((event: Event) => event.preventDefault())
const row = document.createElement('button')

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('iPhone')
  document.body.append(row)
  row.addEventListener('contextmenu', menu)
  reportLongPresses()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** Whether the press goes on to be a click. */
function finger(type: string, clientX = 100): boolean {
  const touches = type === 'touchend' ? [] : [{ clientX, clientY: 100 }]
  return row.dispatchEvent(Object.assign(new Event(type, { bubbles: true, cancelable: true }), { touches }))
}

test('on an iPhone a long press opens the menu and is no click; a tap and a moving finger are what they were', () => {
  finger('touchstart')
  vi.advanceTimersByTime(500)
  expect(menu).toHaveBeenCalledOnce()
  expect(finger('touchend')).toBe(false)

  finger('touchstart')
  vi.advanceTimersByTime(300)
  expect(finger('touchend')).toBe(true)
  finger('touchstart')
  finger('touchmove', 120)
  vi.advanceTimersByTime(900)
  expect(finger('touchend')).toBe(true)
  expect(menu).toHaveBeenCalledOnce()
})

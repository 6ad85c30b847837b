import { expect, onTestFinished, test, vi } from 'vitest'
import { isUserAway, onUserBack } from '@/core/window/userAway'

test('whoever comes to the window is there only once the press that brought him is over, and what he marks by it is used', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let returns = 0
  onTestFinished(onUserBack(() => returns++))
  const hand = (type: string, buttons: number) => window.dispatchEvent(new PointerEvent(type, { buttons }))
  const seen = () => [isUserAway(), returns]

  window.dispatchEvent(new Event('focus'))
  hand('pointerdown', 1)
  vi.advanceTimersByTime(1500) // he marks some words
  expect(seen()).toEqual([true, 0])
  hand('pointerup', 0)
  vi.advanceTimersByTime(100)
  expect(seen()).toEqual([false, 1])

  const menu = document.createElement('div')
  menu.role = 'menu'
  window.dispatchEvent(new Event('focus'))
  hand('pointerdown', 2)
  document.body.append(menu)
  onTestFinished(() => menu.remove())
  hand('pointerup', 0)
  vi.advanceTimersByTime(4900)
  expect(seen()).toEqual([true, 1])
  vi.advanceTimersByTime(100)
  expect(seen()).toEqual([false, 2])

  window.dispatchEvent(new Event('focus')) // what stands open from before holds nothing up
  vi.advanceTimersByTime(100)
  expect(seen()).toEqual([false, 3])
})

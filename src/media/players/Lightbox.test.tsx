import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { mount, send } from '@/look/testing/mount'
import { Lightbox } from '@/media/players/Lightbox'

const onClose = vi.fn()
let unmount: () => void
beforeEach(() => {
  vi.useFakeTimers()
  onClose.mockClear()
  unmount = mount(<Lightbox src="blob:photo" onStep={() => {}} onClose={onClose} />)
})
afterEach(() => {
  unmount()
  vi.useRealTimers()
})

const picture = () => document.querySelector<HTMLElement>('.lightbox > img')!
const scale = () => Number(/scale\((.*)\)/.exec(picture().style.transform)![1])
const at = <E extends Event>(timeStamp: number, event: E) =>
  Object.defineProperty(event, 'timeStamp', { value: timeStamp })

function taps(...moments: number[]): void {
  for (const moment of moments)
    for (const type of ['pointerdown', 'pointerup', 'click'])
      send(picture(), at(moment, new PointerEvent(type, { bubbles: true, pointerType: 'touch', pointerId: 1 })))
  act(() => void vi.advanceTimersByTime(1000))
}

test('a double tap zooms in and out, and only a single one closes', () => {
  taps(1000, 1100)
  expect(scale()).toBe(2)
  taps(3000, 3100)
  expect(scale()).toBe(1)
  expect(onClose).not.toHaveBeenCalled()
  taps(5000)
  expect(onClose).toHaveBeenCalledOnce()
})

test('the many small steps of a trackpad are one notch, not twenty', () => {
  for (let step = 0; step < 20; step++)
    send(picture(), at(1000 + step, new WheelEvent('wheel', { bubbles: true, deltaY: -4 })))
  expect(scale()).toBe(1.15)
})

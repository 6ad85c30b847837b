/*
 * Runs the loop on fake timers with a mocked reader, and counts how often it listens, tells its
 * style or lets go of the sound. Visibility and the wish for no motion are set on the document, as
 * the page would do it. Reader and callback are shared by all tests, so their calls are cleared
 * after each.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type Dance, startDance } from '@/dancer/danceLoop'
import { putEverythingInSight } from '@/look/testing/sight'

let hidden = false
let dance: Dance | undefined
const reader = { read: vi.fn(() => null), disconnect: vi.fn() }
const tellStyle = vi.fn()

const start = () => {
  const wishes = { names: ['anna'], intensity: 1, queue: true }
  dance = startDance(document.body, () => wishes, tellStyle, {}, reader)
}
const setHidden = (value: boolean) => {
  hidden = value
  document.dispatchEvent(new Event('visibilitychange'))
}

beforeEach(() => {
  vi.useFakeTimers()
  hidden = false
  vi.spyOn(document, 'hidden', 'get').mockImplementation(() => hidden)
  putEverythingInSight()
})
afterEach(() => {
  dance?.end()
  // Must run before the real timers return, or the beat left on the fake ones could not finish.
  vi.advanceTimersByTime(100) // the shared beat ends by itself
  delete document.documentElement.dataset.motion
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.clearAllMocks()
})

it('tells its style and listens where no worker can draw, and forgets the music while the window is hidden', () => {
  start()
  expect(tellStyle.mock.calls).toEqual([['groove']])
  vi.advanceTimersByTime(1000)
  expect(reader.read.mock.calls.length).toBeGreaterThan(40)

  setHidden(true)
  expect(reader.disconnect).toHaveBeenCalledOnce()
  expect(tellStyle).toHaveBeenCalledTimes(2)
  // From here on only reads made while hidden count.
  reader.read.mockClear()
  vi.advanceTimersByTime(1000)
  expect(reader.read).not.toHaveBeenCalled()

  setHidden(false)
  vi.advanceTimersByTime(1000)
  expect(reader.read).toHaveBeenCalled()
})

it('hears nothing while the user wants no motion', () => {
  document.documentElement.dataset.motion = 'off'
  start()
  vi.advanceTimersByTime(1000)
  expect(reader.read).not.toHaveBeenCalled()
  // The figure is still there, it just does not listen.
  expect(document.querySelector('.cabin-dancer')).not.toBeNull()
})

it('ends quietly when the ear fails', () => {
  // Only the first read throws. Later ones would succeed, so a single call shows that the loop has
  // stopped.
  reader.read.mockImplementationOnce(() => {
    throw new Error('The sound is gone')
  })
  start()
  vi.advanceTimersByTime(1000)
  expect(document.querySelector('.cabin-dancer')).toBeNull()
  expect(reader.read).toHaveBeenCalledOnce()
})

import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { animate } from '@/look/canvas/frameLoop'
import { putEverythingInSight } from '@/look/testing/sight'

let hidden = false
let pending: FrameRequestCallback | undefined
let now = 0

/** The screen's next frames, 60 a second. */
function showFrames(count: number): void {
  for (let i = 0; i < count; i++) {
    now += 1000 / 60
    vi.advanceTimersByTime(now - Date.now())
    const frame = pending
    pending = undefined
    frame?.(now)
  }
}

beforeEach(() => {
  vi.useFakeTimers({ now: 0, toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  now = 0
  hidden = false
  pending = undefined
  vi.spyOn(document, 'hidden', 'get').mockImplementation(() => hidden)
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  vi.stubGlobal('requestAnimationFrame', (frame: FrameRequestCallback) => {
    pending = frame
    return 1
  })
  vi.stubGlobal('cancelAnimationFrame', () => (pending = undefined))
  putEverythingInSight()
})
afterEach(() => {
  delete document.documentElement.dataset.motion
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('draws at its own pace, and nothing while the window is hidden', () => {
  const draw = vi.fn()
  const stop = animate(document.body, { fps: { full: 30, light: 20 }, draw })
  showFrames(60)
  expect(draw.mock.calls.length).toBeGreaterThan(28)
  expect(draw.mock.calls.length).toBeLessThan(32)

  hidden = true
  document.dispatchEvent(new Event('visibilitychange'))
  draw.mockClear()
  showFrames(60)
  expect(draw).not.toHaveBeenCalled()

  hidden = false
  document.dispatchEvent(new Event('visibilitychange'))
  showFrames(3)
  expect(draw).toHaveBeenCalled()
  stop()
  expect(pending).toBeUndefined()
})

it('asks for no frame when the user wants no motion', () => {
  document.documentElement.dataset.motion = 'off'
  const stop = animate(document.body, { draw: vi.fn() })
  expect(pending).toBeUndefined()
  stop()
})

it('asks another thread for no frame while that one still draws', async () => {
  let finish!: () => void
  const drawn = new Promise<void>((resolve) => (finish = resolve))
  const draw = vi.fn(() => drawn)
  const stop = animate(document.body, { draw })
  showFrames(10)
  expect(draw).toHaveBeenCalledTimes(1)
  finish()
  await drawn
  showFrames(12)
  expect(draw).toHaveBeenCalledTimes(2)
  stop()
})

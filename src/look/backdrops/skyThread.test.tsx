import { expect, onTestFinished, test, vi } from 'vitest'
import { keepDrawn, skyThread } from '@/look/backdrops/skyThread'

test('pictures begin anew when the thread that draws them did not come, and not when one of them failed', () => {
  vi.useFakeTimers()
  const threads: Worker[] = []
  class FakeWorker {
    constructor() {
      threads.push(this as unknown as Worker)
    }
  }
  vi.stubGlobal('Worker', FakeWorker)
  vi.stubGlobal('OffscreenCanvas', class {})
  onTestFinished(() => void vi.useRealTimers().unstubAllGlobals())
  const drawnBy: Worker[] = []
  const end = vi.fn<() => void>()
  const stop = keepDrawn(() => {
    drawnBy.push(skyThread())
    return end
  })
  threads[0]!.onerror!(new Event('error') as ErrorEvent)
  vi.advanceTimersByTime(60_000)
  expect(drawnBy).toEqual(threads)
  expect([threads.length, end.mock.calls.length]).toEqual([2, 1])
  threads[1]!.onerror!(new ErrorEvent('error', { message: 'broken picture' }))
  vi.advanceTimersByTime(60_000)
  stop()
  expect([threads.length, end.mock.calls.length]).toEqual([2, 2])
})

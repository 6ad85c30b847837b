import { expect, onTestFinished, test, vi } from 'vitest'
import { afterStart, runAfterStart } from '@/core/afterStart'

test('one after the other; what fails or never comes keeps nobody away', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const begun: string[] = []
  const join = (name: string, work: () => unknown) =>
    onTestFinished(
      afterStart.join(() => {
        begun.push(name)
        return work()
      }),
    )
  join('fails', () => Promise.reject(new Error('offline')))
  join('hangs', () => new Promise(() => {}))
  join('cabins', () => {})
  void runAfterStart()
  await vi.advanceTimersByTimeAsync(1000)
  expect(begun).toEqual(['fails', 'hangs'])
  await vi.advanceTimersByTimeAsync(10_000)
  expect(begun).toEqual(['fails', 'hangs', 'cabins'])
})

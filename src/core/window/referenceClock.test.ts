import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WEB_APP_ORIGIN } from '@/core/deployment'

const START = Date.UTC(2025, 0, 31, 10)
const MINUTE = 60_000
const headers = (ahead: number, more = {}) => ({ Date: new Date(START + ahead).toUTCString(), ...more })

/** A page of the service's own web application, after a start of the program. */
async function startedClock(answer: () => Promise<Response>) {
  vi.resetModules()
  const ask = vi.fn(answer)
  vi.stubGlobal('location', { origin: WEB_APP_ORIGIN })
  vi.stubGlobal('fetch', ask)
  return { ask, ...(await import('@/core/window/referenceClock')) }
}

beforeEach(() => {
  vi.useFakeTimers({ now: START })
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('the reference holds for ten minutes, or until the device clock is moved', async () => {
  const answer = async () => {
    await new Promise((resolve) => setTimeout(resolve, 200))
    return new Response(null, { headers: headers(MINUTE, { age: '0' }) })
  }
  const { ask, refreshReferenceClock, referenceNow } = await startedClock(answer)
  const running = refreshReferenceClock()
  expect(refreshReferenceClock()).toBe(running)
  await vi.advanceTimersByTimeAsync(200)
  await running
  expect(referenceNow()).toBe(START + MINUTE + 600)
  expect(refreshReferenceClock()).toBeUndefined()
  expect(ask).toHaveBeenCalledOnce()
  vi.setSystemTime(Date.now() + 10_000)
  expect(referenceNow()).toBe(Date.now())
  vi.setSystemTime(Date.now() - 10_000)
  expect(referenceNow()).toBe(START + MINUTE + 600)
  vi.advanceTimersByTime(10 * MINUTE)
  expect(referenceNow()).toBe(Date.now())
})

test.each([
  ['a cached answer', () => Promise.resolve(new Response(null, { headers: headers(0, { Age: '12' }) }))],
  ['a refusal', () => Promise.resolve(new Response(null, { status: 404, headers: headers(0) }))],
  ['no date', () => Promise.resolve(new Response(null))],
  ['another day', () => Promise.resolve(new Response(null, { headers: headers(25 * 60 * MINUTE) }))],
  ['no connection', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['silence', () => new Promise<Response>(() => {})],
])('%s is no reference, and the next question waits 15 s', async (_case, answer) => {
  const { refreshReferenceClock, referenceNow, ask } = await startedClock(answer)
  const running = refreshReferenceClock()
  await vi.advanceTimersByTimeAsync(2500)
  await running
  expect(referenceNow()).toBe(Date.now())
  vi.advanceTimersByTime(12_000)
  expect(refreshReferenceClock()).toBeUndefined()
  vi.advanceTimersByTime(3000)
  void refreshReferenceClock()
  expect(ask).toHaveBeenCalledTimes(2)
})

test('a shell with a reference of its own is asked first', async () => {
  const { ask, refreshReferenceClock, referenceNow } = await startedClock(() => Promise.resolve(new Response()))
  vi.stubGlobal('window', { tremzorchat: { linkReferenceTime: () => Promise.resolve(START - MINUTE) } })
  await refreshReferenceClock()
  expect(referenceNow()).toBe(START - MINUTE + 500)
  expect(ask).not.toHaveBeenCalled()
})

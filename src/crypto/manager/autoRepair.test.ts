import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createAutoRepair, type RepairResult } from '@/crypto/manager/autoRepair'

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

function scheduler(repair: () => Promise<RepairResult>) {
  const state = { online: true }
  const runs: number[] = []
  const autoRepair = createAutoRepair({
    available: () => state.online,
    repair: () => {
      runs.push(Date.now())
      return repair()
    },
    changed: () => {},
  })
  return { autoRepair, state, runs }
}

const ok = () => Promise.resolve({ ok: true, message: '' })
const failure = () => Promise.reject(new Error('no'))

test('tries three times, then leaves the peer alone for a while', async () => {
  const { autoRepair, runs } = scheduler(failure)
  expect(await autoRepair.request('bob')).toEqual({
    ok: false,
    message: 'Не удалось наладить связь. Попробуем ещё раз.',
  })
  expect(autoRepair.phase('bob')).toBe('waiting')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(runs).toEqual([0, 5_000, 35_000])
  expect(autoRepair.phase('bob')).toBe('failed')
  expect(await autoRepair.request('bob')).toBeNull()
  await vi.advanceTimersByTimeAsync(65_000)
  await autoRepair.request('bob')
  expect(runs).toHaveLength(4)
})

test('requests during a repair share it, and success is quiet for a while', async () => {
  const { autoRepair, runs } = scheduler(ok)
  const [first, second] = await Promise.all([autoRepair.request('bob'), autoRepair.request('bob')])
  expect(first).toBe(second)
  expect(autoRepair.phase('bob')).toBe('ok')
  expect(await autoRepair.request('bob')).toBeNull()
  expect(runs).toHaveLength(1)
})

test('a repair that the connection cut off does not count and runs again once it is back', async () => {
  let drop = () => {}
  const { autoRepair, state, runs } = scheduler(() => {
    drop()
    return failure()
  })
  drop = () => {
    state.online = false
    autoRepair.pause()
  }
  await autoRepair.request('bob')
  expect(autoRepair.phase('bob')).toBe('waiting')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(runs).toHaveLength(1)
  drop = () => {}
  state.online = true
  autoRepair.resume()
  await vi.advanceTimersByTimeAsync(35_000)
  expect(runs).toEqual([0, 60_000, 65_000, 95_000])
})

import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { watchTimers } from '@/assistant/timers/dueWatcher'
import {
  changeNamedTimer,
  type NamedTimer,
  readTimers,
  startNamedTimer,
  type TimerChange,
  timersStore,
  timerStorageKey,
  writeTimers,
} from '@/assistant/timers/namedTimers'
import { nextTask } from '@/core/nextTask'

const anna = 'anna@kavinta.test'
const key = `tremzor.tre.timers.v1:${anna}`
const NOW = 1_800_000_000_000

const running = (id: string, seconds: number, name = ''): NamedTimer => ({
  id,
  name,
  kind: 'running',
  deadline: NOW + seconds * 1000,
})
const due = (id: string): NamedTimer => ({ id, name: '', kind: 'due', deadline: NOW - 1 })
const stored = () => readTimers(key)

beforeEach(() => void vi.useFakeTimers({ now: NOW, toFake: ['setTimeout', 'clearTimeout', 'Date'] }))
afterEach(() => {
  watchTimers('nobody', () => {})
  vi.useRealTimers()
  vi.restoreAllMocks()
  localStorage.clear()
})

/** Sleeps begin in a task of their own, which the made-up clock doesn't hold. */
async function pass(ms: number): Promise<void> {
  await nextTask()
  await vi.advanceTimersByTimeAsync(ms)
  await nextTask()
}

describe('a list of timers', () => {
  test('starts, pauses, goes on and ends', async () => {
    expect(await startNamedTimer(`${anna}/phone`, 60, '  чай ')).toEqual({ ok: true })
    const [{ id } = { id: '' }] = stored()!
    expect(stored()).toEqual([{ ...running(id, 60, 'чай') }])
    vi.setSystemTime(NOW + 20_000)
    await changeNamedTimer(anna, id, 'pause')
    expect(stored()).toEqual([{ id, name: 'чай', kind: 'paused', remainingMs: 40_000 }])
    vi.setSystemTime(NOW + 50_000)
    await changeNamedTimer(anna, id, 'resume')
    expect(stored()).toEqual([running(id, 90, 'чай')])
    await changeNamedTimer(anna, id, 'cancel')
    expect(localStorage.getItem(key)).toBeNull()
  })

  test.each<[TimerChange, NamedTimer]>([
    ['pause', running('t', 0)],
    ['pause', { id: 't', name: '', kind: 'paused', remainingMs: 5 }],
    ['resume', running('t', 5)],
    ['cancel', due('t')],
    ['dismiss', running('t', 5)],
  ])('refuses "%s" for %o', async (change, timer) => {
    writeTimers(key, [timer])
    expect(await changeNamedTimer(anna, 't', change)).toEqual({ ok: false, reason: 'changed' })
    expect(stored()).toEqual([timer])
  })

  test('a full one makes room by what is over', async () => {
    const seven = Array.from({ length: 7 }, (_, place) => running(`t${place}`, 50))
    writeTimers(key, [...seven, running('t7', 50)])
    expect(await startNamedTimer(anna, 5, '')).toEqual({ ok: false, reason: 'limit' })
    writeTimers(key, [due('old'), ...seven])
    expect(await startNamedTimer(anna, 5, '')).toEqual({ ok: true })
    expect(stored()).toHaveLength(8)
    expect(stored()![0]).toEqual(seven[0])
  })

  test.each([
    [anna, 0, ''],
    [anna, 86_401, ''],
    [anna, 2.5, ''],
    [anna, 5, 'я'.repeat(61)],
    ['no address', 5, ''],
  ])('takes no timer of %s for %d s called "%s"', async (jid, seconds, name) => {
    expect(await startNamedTimer(jid, seconds, name)).toEqual({ ok: false, reason: 'invalid' })
    expect(localStorage.length).toBe(0)
  })

  test.each([
    { v: 1, timers: [running('a', 1), running('a', 2)] },
    { v: 1, timers: Array.from({ length: 9 }, (_, place) => running(`t${place}`, 1)) },
    { v: 1, timers: [{ id: 'a', name: '', kind: 'paused', remainingMs: 86_400_001 }] },
    { v: 1, timers: [{ id: 'a', name: '', kind: 'over', deadline: 5 }] },
    { v: 2, timers: [] },
    [],
  ])('leaves a damaged one alone: %o', async (list) => {
    const text = JSON.stringify(list)
    localStorage.setItem(key, text)
    watchTimers(anna, () => {})
    expect(timersStore.getState().available).toBe(false)
    expect(await startNamedTimer(anna, 5, '')).toEqual({ ok: false, reason: 'unavailable' })
    expect(localStorage.getItem(key)).toBe(text)
  })

  test('a timer starts although sound never answers', async () => {
    vi.stubGlobal(
      'AudioContext',
      class {
        state = 'suspended'
        resume = () => new Promise(() => {})
      },
    )
    expect(await startNamedTimer(null, 5, '')).toEqual({ ok: true })
    expect(readTimers(timerStorageKey(null)!)).toHaveLength(1)
    vi.unstubAllGlobals()
  })
})

describe('the watcher', () => {
  test('rings once for timers that end together', async () => {
    writeTimers(key, [running('a', 5), running('b', 5), running('c', 90)])
    const ring = vi.fn<(due: readonly NamedTimer[]) => void>()
    watchTimers(anna, ring)
    await pass(4999)
    expect(ring).not.toHaveBeenCalled()
    await pass(1)
    expect(ring).toHaveBeenCalledOnce()
    expect(timersStore.getState().timers.map(({ kind }) => kind)).toEqual(['due', 'due', 'running'])
  })

  test('leaves the signal to a window that can sound, but not for long', async () => {
    writeTimers(key, [running('a', 5)])
    const ring = vi.fn()
    watchTimers(anna, ring, () => false)
    await pass(5000)
    await pass(999)
    expect(ring).not.toHaveBeenCalled()
    await pass(1)
    expect(ring).toHaveBeenCalledOnce()
  })

  test('stays silent when another window was faster', async () => {
    writeTimers(key, [running('a', 5)])
    const ring = vi.fn()
    watchTimers(anna, ring)
    await pass(4999)
    writeTimers(key, [{ ...running('a', 5), kind: 'due' } as NamedTimer])
    await pass(1)
    expect(ring).not.toHaveBeenCalled()
    expect(timersStore.getState().timers[0]?.kind).toBe('due')
  })

  test('tries a refused write again after a minute', async () => {
    writeTimers(key, [running('a', 5)])
    const ring = vi.fn()
    watchTimers(anna, ring)
    const storage = localStorage
    vi.stubGlobal('localStorage', {
      getItem: (name: string) => storage.getItem(name),
      setItem() {
        throw new Error('full')
      },
    })
    await pass(5000)
    expect(ring).not.toHaveBeenCalled()
    vi.unstubAllGlobals()
    await pass(60_000)
    expect(ring).toHaveBeenCalledOnce()
  })

  test('a new one ends the former, whose timers stay as they are', async () => {
    writeTimers(key, [running('a', 5)])
    const ring = vi.fn()
    const stop = watchTimers(anna, ring)
    watchTimers(null, ring)
    stop()
    expect(timersStore.getState().available).toBe(true)
    await pass(10_000)
    expect(ring).not.toHaveBeenCalled()
    expect(stored()![0]!.kind).toBe('running')
  })
})

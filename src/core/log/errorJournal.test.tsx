import { afterEach, beforeEach, expect, test, vi } from 'vitest'

const KEY = 'tremzor.local-errors.v1'
const START = Date.UTC(2025, 0, 31, 10)
const DAY = 24 * 3_600_000

/** The module as it is after a start of the program. */
async function startedJournal() {
  vi.resetModules()
  return import('@/core/log/errorJournal')
}

beforeEach(() => {
  vi.useFakeTimers({ now: START })
  localStorage.clear()
})
afterEach(() => {
  vi.useRealTimers()
})

test('a run of one kind stays one entry until 15 s pass without it', async () => {
  const { reportLocalError, getLocalErrors } = await startedJournal()
  for (const second of [0, 10, 20, 36]) {
    vi.setSystemTime(START + second * 1000)
    reportLocalError('chats', 'send')
  }
  expect(getLocalErrors()).toEqual([
    { at: START + 36_000, area: 'chats', code: 'send', count: 1 },
    { at: START + 20_000, area: 'chats', code: 'send', count: 3 },
  ])
  expect((await startedJournal()).getLocalErrors()).toEqual(getLocalErrors())
})

test('it keeps the newest hundred and counts to 999', async () => {
  const { reportLocalError, getLocalErrors } = await startedJournal()
  for (let i = 0; i < 1001; i++) reportLocalError('app', 'start')
  expect(getLocalErrors()).toMatchObject([{ count: 999 }])
  for (let i = 0; i < 100; i++) {
    vi.setSystemTime(START + (i + 1) * 15_000)
    reportLocalError('chats', 'sync')
  }
  expect(getLocalErrors()).toHaveLength(100)
  expect(getLocalErrors().every(({ area }) => area === 'chats')).toBe(true)
})

test('stored entries that nobody could have written are dropped', async () => {
  const good = { at: START - DAY, area: 'link', code: 'sync', count: 2 }
  const bad = [{ area: 'mail' }, { code: 'oops' }, { count: 0 }, { at: START + 120_000 }, { at: START - 8 * DAY }]
  localStorage.setItem(KEY, JSON.stringify([null, ...bad.map((part) => ({ ...good, ...part })), { ...good, x: 1 }]))
  expect((await startedJournal()).getLocalErrors()).toEqual([good])
  localStorage.setItem(KEY, JSON.stringify([good]).padEnd(16_385))
  expect((await startedJournal()).getLocalErrors()).toEqual([])
})

test('listeners hear reports and the shown area, even behind a failing one', async () => {
  const journal = await startedJournal()
  const heard = vi.fn()
  journal.subscribeLocalErrors(() => {
    throw new Error('broken screen')
  })
  const stop = journal.subscribeLocalErrors(heard)
  journal.reportLocalError('chats', 'oops' as 'send')
  expect(heard).not.toHaveBeenCalled()
  journal.reportLocalError('tre', 'voice')
  journal.showLocalErrors('tre')
  expect(journal.shownLocalErrorsArea()).toBe('tre')
  journal.hideLocalErrors()
  expect(heard).toHaveBeenCalledTimes(3)
  stop()
  journal.showLocalErrors()
  expect(heard).toHaveBeenCalledTimes(3)
})

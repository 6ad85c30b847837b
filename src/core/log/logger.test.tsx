import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getLocalErrors } from '@/core/log/errorJournal'
import { log, LOG_BUFFER_LIMIT, type LogEntry } from '@/core/log/logger'

const lines: string[] = []
const lastEntry = (): LogEntry | undefined => log.getBuffer().at(-1)

beforeEach(() => {
  for (const method of ['debug', 'info', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue()
  window.tremzorchat = { logWrite: (line) => void lines.push(line) }
  log.setMinLevel('trace')
  log.clear()
  lines.length = 0
})
afterEach(() => {
  delete window.tremzorchat
  log.setMinLevel('trace')
  vi.restoreAllMocks()
})

test('a line reaches the shell numbered and redacted', () => {
  log.trace('xmpp', 'in', { xml: '<body>тайна</body>', size: 3 })
  expect(lines).toEqual([
    expect.stringMatching(/^\d{4}-\d\d-\d\dT[\d:.]{12}Z #000002 \[TRACE] \[xmpp] in {"xml":"\[redacted]","size":3}$/),
  ])
  log.clear()
  expect(lines.at(-1)).toContain(' #000001 [INFO] [app] log buffer cleared')
})

test('a line that the shell refuses is not logged as a failure', async () => {
  window.tremzorchat = { logWrite: () => Promise.reject(new Error('no space left on device')) }
  log.info('app', 'x') // a refusal that nobody takes would fail this run
  window.tremzorchat.logWrite = () => {
    throw new Error('no shell')
  }
  log.info('app', 'y')
  await new Promise((resolve) => setTimeout(resolve))
  expect(log.getBuffer().map(({ msg }) => msg)).toEqual(['log buffer cleared', 'x', 'y'])
})

test('lines below the minimum level vanish, but the journal still counts them', () => {
  log.setMinLevel('error')
  log.warn('music', 'track load failed')
  log.info('app', 'x')
  expect(lines).toEqual([])
  expect(getLocalErrors()[0]).toMatchObject({ area: 'shuttle', code: 'media' })
  log.error('constructor', 'no such category')
  log.error('xmpp', 'OFFLINE_EVENT')
  expect(getLocalErrors()[0]).toMatchObject({ area: 'shuttle', code: 'media' })
  log.error('call', 'ended badly')
  expect(getLocalErrors()[0]).toMatchObject({ area: 'chats', code: 'media' })
})

test('the buffer never shows more than its limit', () => {
  for (let i = 1; i <= LOG_BUFFER_LIMIT + 700; i++) log.debug('app', `line ${i}`)
  expect(log.getBuffer()).toHaveLength(LOG_BUFFER_LIMIT)
  expect(log.getBuffer()[0]?.msg).toBe('line 701')
  expect(log.getText().split('\n')).toHaveLength(LOG_BUFFER_LIMIT)
})

test('anything can be data', () => {
  const cycle: Record<string, unknown> = {}
  cycle.self = cycle
  const cases: [unknown, unknown][] = [
    [cycle, '[object Object]'],
    [5n, '5'],
    [
      { bytes: new Uint8Array(3), raw: new ArrayBuffer(4), f: () => 1, n: NaN },
      { bytes: 'Uint8Array(3)', raw: 'ArrayBuffer(4)', n: null },
    ],
    [
      { at: new Date(0), list: [undefined, 1n] },
      { at: '1970-01-01T00:00:00.000Z', list: [null, '1'] },
    ],
    [{ cause: new TypeError('x') }, { cause: { name: 'TypeError', message: 'x', stack: expect.any(String) } }],
    [JSON.parse('{"__proto__": 1}'), JSON.parse('{"__proto__": 1}')],
    [false, false],
  ]
  for (const [data, kept] of cases) {
    log.info('app', 'data', data)
    expect(lastEntry()?.data).toEqual(kept)
  }
  log.info('app', 'several', 1, null)
  expect(lastEntry()?.data).toEqual([1, null])
  log.blob('app', 'long', 'я'.repeat(20_000))
  expect(lastEntry()?.data).toEqual({ length: 20_000, head: '[redacted]', tail: '[redacted]', truncated: true })
})

test('an uncaught failure is logged by every hook and counted once', () => {
  log.installCrashHooks()
  log.installCrashHooks()
  log.clear()
  const before = getLocalErrors().find(({ area }) => area === 'app')?.count ?? 0
  window.dispatchEvent(new ErrorEvent('error', { message: 'boom', error: new RangeError('boom') }))
  const logged = log.getBuffer().filter(({ level }) => level === 'error')
  expect(logged.map(({ msg }) => msg)).toEqual(['window.onerror', 'WINDOW_ERROR'])
  expect(logged[1]?.data).toMatchObject({ message: 'boom', error: { name: 'RangeError' } })
  expect(getLocalErrors()[0]).toMatchObject({ area: 'app', code: 'unexpected', count: before + 1 })
})

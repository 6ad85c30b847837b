import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'

const KEY = 'tremzor.omemo.diagnostics.v1'
const START = new Date(2025, 0, 31, 9, 5, 7, 42).getTime()
const DAY = 24 * 3_600_000
const decryption = (n: number) => `omemo:h:${n.toString(16).padStart(64, '0')}`
const storedIds = () => (JSON.parse(localStorage.getItem(KEY) ?? '[]') as { id: string }[]).map(({ id }) => id)

/** The traces as they are after a start of the program. */
async function startedTraces() {
  vi.resetModules()
  const [traces, { traceText }] = await Promise.all([
    import('@/core/traces/processTraces'),
    import('@/core/traces/traceText'),
  ])
  const fail = (id: string) => {
    traces.traceStart(id, 'Сообщение')
    traces.traceStep(id, 'error', 'Ключ не подошёл')
    traces.traceFinish(id, false)
  }
  return { ...traces, traceText, fail }
}

beforeEach(() => {
  vi.useFakeTimers({ now: START })
  localStorage.clear()
})
afterEach(() => {
  vi.useRealTimers()
})
afterAll(() => {
  vi.resetModules() // a store that is full would drop the traces of other tests
  localStorage.clear()
})

test('a trace reads as a timed list, without addresses', async () => {
  const { traceStart, traceStep, traceFinish, traceText } = await startedTraces()
  traceStart('media:x', 'Файл https://share.test/x')
  vi.advanceTimersByTime(1200)
  traceStep('media:x', 'warn', 'Повтор', 'token=1')
  traceStep('media:y', 'ok', 'нет такого процесса')
  expect(traceText('media:x').split('\n').at(-1)).toBe('Ещё идёт, прошло 1.2с')
  traceFinish('media:x', true)
  expect(traceText('media:x')).toBe(
    'Файл [private URL]\nначато 09:05:07.042\n\n! +   1.2с  Повтор - token=[redacted]\n\nГотово за 1.2с',
  )
  expect(traceText('media:y')).toBe('Процесс не найден – возможно, приложение перезапускали.')
})

test('sixty steps and a last word are kept', async () => {
  const { traceStart, traceStep, traceGet, onTrace } = await startedTraces()
  traceStart('media:x', 'Файл')
  const heard = vi.fn()
  onTrace(heard)
  for (let i = 1; i <= 70; i++) traceStep('media:x', 'info', `Шаг ${i}`)
  expect(heard).toHaveBeenCalledTimes(61)
  expect(traceGet('media:x')?.steps).toHaveLength(61)
  expect(traceGet('media:x')?.steps.at(-1)?.kind).toBe('warn')
})

test('a failed decryption can be explained after a restart, until it succeeds or is a week old', async () => {
  const first = await startedTraces()
  first.fail(decryption(1))
  first.fail(decryption(2))
  first.fail('media:x')
  first.fail(`omemo:h:${'A'.repeat(64)}`)
  const second = await startedTraces()
  expect(second.traceGet('media:x')).toBeUndefined()
  expect(second.traceGet(decryption(1))).toMatchObject({ title: 'Расшифровка сообщения', ok: false })
  second.traceStart(decryption(1), 'Сообщение')
  second.traceFinish(decryption(1), true)
  expect(storedIds()).toEqual([decryption(2)])
  vi.setSystemTime(START + 8 * DAY)
  expect(second.traceGet(decryption(2))).toBeUndefined()
  expect((await startedTraces()).traceGet(decryption(2))).toBeUndefined()
})

test('damaged stored traces are left out', async () => {
  const good = {
    id: decryption(1),
    startedAt: START,
    steps: [null, { at: START, kind: 'error', text: 'я'.repeat(600) }],
  }
  const list = [7, { ...good, id: 'media:x' }, { ...good, id: decryption(2), steps: 'x' }, good]
  localStorage.setItem(KEY, JSON.stringify(list))
  const { traceGet } = await startedTraces()
  expect(traceGet(decryption(2))).toBeUndefined()
  expect(traceGet(decryption(1))?.steps.map(({ text }) => text.length)).toEqual([512])
})

test('a new trace is held even among two hundred failed decryptions', async () => {
  const { fail, traceStart, traceGet } = await startedTraces()
  traceStart('media:x', 'Файл')
  for (let i = 0; i < 200; i++) fail(decryption(i))
  expect(traceGet('media:x')).toBeUndefined()
  expect(traceGet(decryption(0))).toBeDefined()
  traceStart('media:y', 'Файл')
  expect(traceGet('media:y')).toBeDefined()
  expect(traceGet(decryption(0))).toBeUndefined()
  expect(storedIds()).toHaveLength(50)
})

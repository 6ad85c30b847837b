import { expect, test, vi } from 'vitest'
import { callReport, callReportLines, callReportText, onCallReport, startCallReport } from '@/calls/report/callReport'

test('the report reads as a text, keeps its last 200 lines and outlives a broken listener', () => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 2) })
  document.documentElement.dataset.platform = 'web'
  const seen: number[] = []
  const leave = onCallReport(() => {
    throw new Error('screen')
  })
  const leaveToo = onCallReport((lines) => void seen.push(lines.length))
  startCallReport('Исходящий звонок → b@x')
  vi.advanceTimersByTime(1500)
  callReport('ok', 'готово', { a: 1 })
  vi.advanceTimersByTime(500)
  const circle: Record<string, unknown> = {}
  circle.self = circle
  callReport('error', 'круг', circle)
  callReport('info', 'пусто', {})
  expect(seen).toEqual([0, 1, 2, 3, 4])
  expect(callReportText().split('\n').slice(3)).toEqual([
    'Время: 2026-01-02T00:00:02.000Z',
    '',
    '     0s INFO  Исходящий звонок → b@x',
    '   1.5s OK    готово {"a":1}',
    '     2s ERROR круг [не сериализуется]',
    '     2s INFO  пусто',
  ])
  leave()
  leaveToo()
  for (let i = 0; i < 200; i++) callReport('info', `${i}`)
  expect(callReportLines()).toHaveLength(200)
  expect(callReportLines()[0]!.text).toBe('0')
  vi.useRealTimers()
})

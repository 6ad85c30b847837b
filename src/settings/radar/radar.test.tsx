/*
 * Checks the radar's rules on fixed inputs: how reached groups become a verdict, when a verdict is
 * reported, and how time, name and history are written. The last test runs whole measurements
 * against a mocked fetch and follows reports through the stored queue.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { REPORT_URL } from '@/core/deployment'
import {
  appendRadarHistory,
  moscowTime,
  type MeasuredTarget,
  radarReport,
  type RadarMeasurement,
  radarVerdict,
  reportReason,
} from '@/settings/radar/radarReport'
import { webRadarProbe, webRadarStatus } from '@/settings/radar/webRadar'

const HOUR = 3_600_000
/**
 * Each letter in `groups` makes the targets of that group answer: 'A' reaches both A targets, and
 * '' reaches none.
 */
const hits = (groups: string): MeasuredTarget[] =>
  ['A one', 'A two', 'B one', 'C one', 'W one'].map((label) => ({
    label,
    hit: { ok: groups.includes(label[0]!), detail: '' },
  }))

beforeEach(() => localStorage.clear())

// The row 'BW' shows that B and W don't count: both answer, yet the verdict is NO_NET.
test.each([
  ['A', false, 'BS_ON'],
  ['AC', false, 'BS_OFF'],
  ['BW', false, 'NO_NET'],
  ['C', false, 'STRANGE'],
  ['', true, 'VPN_ACTIVE'],
])('who reaches "%s" (VPN: %s) reads %s', (groups, vpn, verdict) =>
  expect(radarVerdict(hits(groups), vpn)).toBe(verdict),
)

test('a verdict is reported once, until it changes or half a day has passed', () => {
  const known = { lastVerdict: 'BS_ON', lastHeartbeat: 0 }
  expect(reportReason({ lastVerdict: '', lastHeartbeat: 0 }, 'BS_ON', false, 0)).toBe('first')
  expect(reportReason(known, 'BS_ON', false, HOUR)).toBeNull()
  expect(reportReason(known, 'BS_OFF', false, HOUR)).toBe('changed')
  // A minute over, because exactly twelve hours is not yet enough.
  expect(reportReason(known, 'BS_ON', false, 12 * HOUR + 60_000)).toBe('heartbeat')
  expect(reportReason(known, 'BS_ON', true, 1)).toBe('manual')
})

test('midnight in Moscow begins a new day, and names are cut', () => {
  // 21:05 UTC plus three hours is 00:05 on the next day.
  expect(moscowTime(Date.UTC(2026, 0, 1, 21, 5))).toBe('2026-01-02 00:05:00')
  const result = {
    who: 'a  b c'.padEnd(60, 'x'),
    verdictCode: 'BS_ON',
    timestamp: '2026-01-02 00:05:00',
  } as RadarMeasurement
  // The two spaces become one underscore, and `radar-` with 24 more characters makes the limit of
  // 30.
  expect(radarReport(result, 'manual')).toMatchObject({
    user: 'radar-a_b_cxxxxxxxxxxxxxxxxxxx',
    title: 'Radar: BS_ON (manual)',
  })
  // One new line and 30 old ones are cut to 25. The result has no operator, hence `undefined` in
  // the newest line.
  const history = appendRadarHistory(Array.from({ length: 30 }, (_, i) => `old ${i}`).join('\n'), result)
  expect(history.split('\n')).toHaveLength(25)
  expect(history).toMatch(/^\[00:05:00\] undefined -> BS_ON\nold 0\n/)
})

test('a report that did not leave waits, and goes before the next one', async () => {
  let open = false
  const reports: Record<string, unknown>[] = []
  vi.spyOn(globalThis, 'fetch').mockImplementation((url, init) => {
    if (url !== REPORT_URL) return Promise.resolve(new Response())
    if (open) reports.push(JSON.parse(init!.body as string))
    return Promise.resolve(new Response('', { status: open ? 200 : 503 }))
  })
  // Neither queue entry has a `queuedAt` and the history is no string, so all of it must be
  // dropped without an error.
  localStorage.setItem('tremzorchat-radar', '{"queue":[null,5],"history":7}') // damaged
  await webRadarProbe()
  await webRadarProbe()
  // The first report is queued; the second run fails to send it and puts its own behind it.
  expect(webRadarStatus()).toMatchObject({ lastVerdict: 'BS_OFF', queued: 2 })
  open = true
  await webRadarProbe()
  expect(reports.map(({ delayed }) => delayed)).toEqual([true, true, undefined])
  expect(webRadarStatus().queued).toBe(0)
  vi.restoreAllMocks()
})

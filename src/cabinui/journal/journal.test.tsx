import { expect, test } from 'vitest'
import type { CabinDiagnosticsPeerEntry } from '@/cabins/journal/journalFormat'
import { cabinPeerLabel, elapsedClock } from '@/cabinui/journal/journalWords'
import { peerRows } from '@/cabinui/journal/peerRows'

const at = 1_700_000_000_000

test.each([
  [0, '0:00'],
  [65, '1:05'],
  [3725, '62:05'],
  [-5, '0:00'],
])('%i seconds read %s', (seconds, text) => expect(elapsedClock(at + seconds * 1000, at)).toBe(text))

function entry(sampledFor: number, seconds: number, bytes: number): CabinDiagnosticsPeerEntry {
  const audioReceived = { bytes: bytes * 2, lost: 4, packets: 196 }
  const counters = { audioSent: { bytes }, audioReceived, videoSent: {}, videoReceived: {} }
  const link = { connection: 'connected', ice: 'completed', signaling: 'authenticated-omemo', sampledFor } as const
  const media = { sampledAt: at + seconds * 1000, ...link, ...counters }
  return { id: 'screen-send-12', kind: 'screen-send', state: 'connected', signaling: 'authenticated', media }
}

test('rates need two samples of one connection, and a viewer of our screen has no player here', () => {
  const now = entry(1, 3, 4000)
  const rows = (before?: CabinDiagnosticsPeerEntry) => new Map(peerRows(now, before?.media ?? undefined))
  expect(cabinPeerLabel(now)).toBe('Демонстрация · зритель 12')
  expect(rows(entry(1, 1, 2000)).get('Аудио отправлено / принято')).toBe('8.0 кбит/с / 16.0 кбит/с')
  for (const before of [undefined, entry(2, 1, 2000)])
    expect(rows(before).get('Аудио отправлено / принято')).toBe('Недоступно / Недоступно')
  expect(rows().get('Потери аудио за сеанс')).toBe('2.0 %')
  expect(rows().has('Воспроизведение')).toBe(false)
})

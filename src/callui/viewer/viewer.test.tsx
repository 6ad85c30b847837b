import { expect, test } from 'vitest'
import type { MediaDiagnosticsSample } from '@/calls/stats/mediaSample'
import { mediaStatusRows } from '@/callui/viewer/mediaStatusRows'
import { readMediaVolume, setMediaVolume, toggleMediaMute } from '@/callui/viewer/viewerState'
import type { MediaViewerSource } from '@/callui/viewer/viewerSource'

const source: MediaViewerSource = { title: 'Видео звонка', kind: 'call', identity: 1 }
const sample = (sampledFor: number, sampledAt: number, bytes: number) =>
  ({
    sampledFor,
    sampledAt,
    dtls: 'connected',
    videoReceived: { bytes, packets: 90, lost: 10 },
  }) as MediaDiagnosticsSample

const value = (label: string, now: MediaDiagnosticsSample, before?: MediaDiagnosticsSample) =>
  new Map(mediaStatusRows(null, source, now, before)).get(label)

test.each([
  ['the first sample', undefined, 'Недоступно'],
  ['the same connection', sample(1, 1000, 500_000), '1000.0 кбит/с'],
  ['another connection', sample(2, 1000, 500_000), 'Недоступно'],
  ['a counter that went back', sample(1, 1000, 900_000), 'Недоступно'],
])('the picture that came, after %s', (_name, before, rate) => {
  const now = sample(1, 3000, 750_000)
  expect(value('Видео принято', now, before)).toBe(rate)
  expect(value('Потери видео с начала сеанса', now, before)).toBe('10.0 %')
})

test('there are 32 rows, also without any sample', () => {
  expect(mediaStatusRows(null, source)).toHaveLength(32)
})

test('who switches the sound on again hears it as loud as before', () => {
  const player = document.createElement('video')
  setMediaVolume(player, 0.4)
  setMediaVolume(player, 0)
  expect(readMediaVolume(player).muted).toBe(true)
  toggleMediaMute(player)
  expect(readMediaVolume(player)).toMatchObject({ muted: false, volume: 0.4 })

  let volume = 1.6
  const audio = { readVolume: () => volume, setVolume: (next: number) => (volume = next), maxVolume: 2 }
  toggleMediaMute(player, audio)
  expect(volume).toBe(0)
  toggleMediaMute(player, audio)
  expect(volume).toBe(1.6)
})

import { expect, test } from 'vitest'
import { counterRate, mediaDiagnosticsSample } from '@/calls/stats/mediaSample'
import type { Stat } from '@/calls/stats/readStats'
import { inboundMediaStalled, summarizeRtcStats } from '@/calls/stats/statsSummary'
import { rtcStatsReport, selectedPairKey, statsByteText } from '@/calls/stats/statsText'

const ends: Stat[] = [
  { id: 'l', type: 'local-candidate', candidateType: 'relay', address: '192.0.2.1', port: 9, protocol: 'udp' },
  { id: 'r', type: 'remote-candidate', candidateType: 'srflx', ip: '192.0.2.2' },
]
const pair = (id: string, more: Stat): Stat => ({
  id,
  type: 'candidate-pair',
  localCandidateId: 'l',
  remoteCandidateId: 'r',
  ...more,
})

test('the path: that of the transport, else one that is nominated or works', () => {
  const pairs = [
    pair('a', { nominated: true, bytesReceived: 10, currentRoundTripTime: 0.0126 }),
    pair('b', { bytesReceived: 2000 }),
  ]
  const summary = summarizeRtcStats([...ends, ...pairs])
  expect(summary).toMatchObject({
    selectedPairId: 'a',
    localType: 'relay',
    localAddr: '192.0.2.1:9',
    remoteAddr: '192.0.2.2',
    rttMs: 13,
    bytesRecv: 10,
    bytesRecvAll: 2010,
    otherRecvPair: 'реле 192.0.2.1:9 ↔ внешний 192.0.2.2 по udp',
  })
  expect(rtcStatsReport(summary)).toMatchObject({ принято: '10 Б', принятоПоВсемПарам: '2 КБ', пакетовЗвукаПринято: 0 })
  expect(selectedPairKey(summary)).toBe('relay 192.0.2.1:9|srflx 192.0.2.2|udp')

  const undecided = mediaDiagnosticsSample([...ends, ...pairs], 'connected', 'connected')
  expect(undecided).not.toHaveProperty('route')
  const transport = { id: 't', type: 'transport', selectedCandidatePairId: 'b', dtlsState: 'connected' }
  expect(mediaDiagnosticsSample([...ends, ...pairs, transport], 'connected', 'connected')).toMatchObject({
    route: 'relay',
    dtls: 'connected',
  })
})

test('of two voices the summary tells the last one, and the sample their sum', () => {
  const voice = (packetsReceived: unknown, audioLevel?: number): Stat => ({
    type: 'inbound-rtp',
    kind: 'audio',
    packetsReceived,
    audioLevel,
    jitter: 0.002,
    jitterBufferDelay: 3,
    jitterBufferEmittedCount: 100,
  })
  const stats = [voice(5, 0.5), voice(7), { type: 'media-source', kind: 'audio', audioLevel: 0.1 }]
  expect(summarizeRtcStats(stats)).toMatchObject({ audioPacketsRecv: 7, remoteAudioLevel: 0.5, localAudioLevel: 0.1 })
  expect(mediaDiagnosticsSample([...stats, voice('many')], 'new', 'new').audioReceived).toEqual({
    packets: 12,
    jitterMs: 6,
    bufferMs: 30,
  })
})

test('numbers as people read them', () => {
  expect([1023, 1024, 1_048_576].map(statsByteText)).toEqual(['1023 Б', '1 КБ', '1.0 МБ'])
  expect(counterRate(5, 3, 500)).toBe(4)
  for (const rate of [counterRate(3, 5, 500), counterRate(5, 3, 0), counterRate(5, undefined, 1)])
    expect(rate).toBeUndefined()
  expect(inboundMediaStalled({ audioPacketsRecv: 10 }, { audioPacketsRecv: 14, videoBytesRecv: 199 })).toBe(true)
  expect(inboundMediaStalled({ audioPacketsRecv: 10 }, { audioPacketsRecv: 15 })).toBe(false)
})

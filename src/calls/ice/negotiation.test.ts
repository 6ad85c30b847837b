import fc from 'fast-check'
import { expect, test } from 'vitest'
import { countSdpCandidates, relayTransportCounts, sanitizeRelayCounts } from '@/calls/ice/candidateCounts'
import { type CandidateIssue, noteCandidateIssue, summarizeCandidateIssues } from '@/calls/ice/candidateIssues'
import { negotiationSnapshot, sanitizeNegotiation } from '@/calls/ice/negotiationSnapshot'
import { tries } from '@/core/testing/tries'

test('errors of servers are counted by kind, up to twelve kinds', () => {
  const url = 'turn:a?transport=tcp'
  let issues: CandidateIssue[] = []
  for (let code = 401; code < 415; code++) issues = noteCandidateIssue(issues, { url, errorCode: code })
  expect(issues).toHaveLength(12)
  issues = noteCandidateIssue(issues, { url, errorCode: 401 })
  expect(issues[0]).toEqual({ server: 'turn', transport: 'tcp', code: 401, count: 2 })
  for (const odd of [
    { url: 'stun:a?transport=udp', errorCode: 701 },
    { url, errorCode: 800 },
    { url: null, errorCode: 1 },
  ])
    expect(noteCandidateIssue(issues, odd)).toEqual(issues)
  const many = { server: 'stun', transport: 'udp', code: 701, count: 999 }
  expect(summarizeCandidateIssues([many, { ...many, count: 0 }, many])).toEqual([{ ...many, count: 1000 }])
})

test('different addresses count once, up to 512', () => {
  const line = (n: number, type: string) => `a=candidate:${n} 1 udp 1 192.0.2.1 ${n}  typ ${type}\r`
  const few = [line(1, 'host'), line(1, 'host'), line(2, 'srflx'), line(3, 'relay'), 'a=candidate:odd'].join('\n')
  expect(countSdpCandidates(few)).toEqual({ host: 1, reflexive: 1, relay: 1, other: 1, truncated: false })
  const many = Array.from({ length: 600 }, (_, n) => line(n, 'host')).join('\n')
  expect(countSdpCandidates(many)).toMatchObject({ host: 512, truncated: true })
  expect(countSdpCandidates('a'.repeat(1_048_577))).toBeNull()
})

test('relays by the way to them', () => {
  const urls = ['turn:a', 'turn:a', 'turn:a?transport=tcp', 'turns:a', 'turns:a?transport=udp', 'stun:a']
  expect(relayTransportCounts([{ urls }])).toEqual({ udp: 1, tcp: 1, tls: 1 })
  expect(sanitizeRelayCounts({ udp: 500, tcp: 13, tls: 0 })).toBeNull()
})

test('a snapshot tells how far it got, and no address', () => {
  const connection = {
    signalingState: 'have-local-offer',
    iceGatheringState: 'complete',
    localDescription: { type: 'offer', sdp: 'a=candidate:1 1 udp 1 192.0.2.1 9 typ host' },
    remoteDescription: null,
    getConfiguration: () => ({ iceServers: [{ urls: 'TURN:secret.test' }] }),
  } as unknown as RTCPeerConnection
  const snapshot = negotiationSnapshot(connection, 'outgoing', false)
  expect(snapshot).toEqual({
    direction: 'outgoing',
    localSignalAcknowledged: false,
    signalingState: 'have-local-offer',
    gatheringState: 'complete',
    localDescriptionType: 'offer',
    relayConfigured: true,
    relayTransportCounts: { udp: 1, tcp: 0, tls: 0 },
    localCandidates: { host: 1, reflexive: 0, relay: 0, other: 0, truncated: false },
  })
  expect(sanitizeNegotiation({ ...snapshot, direction: 'up' })).toBeNull()
  const { signalingState: _dropped, ...rest } = snapshot!
  expect(sanitizeNegotiation({ ...snapshot, signalingState: 'odd', address: '192.0.2.1' })).toEqual(rest)
})

test('hostile snapshots keep nothing but their known fields', () => {
  const fields = ['relayConfigured', 'relayTransportCounts', 'iceCandidateIssues', 'localCandidates', 'extra']
  fc.assert(
    fc.property(fc.constantFrom(...fields), fc.anything(), (name, value) => {
      const clean = sanitizeNegotiation({ direction: 'incoming', localSignalAcknowledged: true, [name]: value })!
      expect(Object.keys(clean)).not.toContain('extra')
      expect(JSON.stringify(clean).length).toBeLessThan(2000)
      expect(sanitizeNegotiation(clean)).toEqual(clean)
    }),
    tries(300),
  )
})

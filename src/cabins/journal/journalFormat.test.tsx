import fc from 'fast-check'
import { expect, test } from 'vitest'
import { cabinDiagnosticEventCodes } from '@/cabins/journal/eventCodes'
import {
  type CabinDiagnosticsPeerEntry,
  type CabinDiagnosticsSnapshot,
  emptyCabinDiagnosticsSnapshot,
  mergePreviousPeers,
  sanitizeDiagnosticsSnapshot,
} from '@/cabins/journal/journalFormat'
import { journalReport, journalText, readStoredJournal, writeJournal } from '@/cabins/journal/storedJournal'
import { tries } from '@/core/testing/tries'

const now = Date.now()
const sound = { ...emptyCabinDiagnosticsSnapshot(), startedAt: now, updatedAt: now }
const peer = (id: string, change: object = {}) => ({ id, kind: id.replace(/-\d+$/, ''), state: 'connected', ...change })
const read = (change: object) => sanitizeDiagnosticsSnapshot({ ...sound, ...change })
const readPeer = (change: object) => read({ peers: [peer('voice-3', change)] })?.peers[0]
const readMedia = (change: object) => readPeer({ media: { sampledAt: now, ...change } })?.media

test('there are as many codes as the journal knows', () => {
  expect(cabinDiagnosticEventCodes.size).toBe(127)
})

test.each<[string, unknown, unknown]>([
  ['of another schema', read({ schema: 2 }), null],
  ['without a beginning', read({ startedAt: 0 }), null],
  ['from the future', read({ updatedAt: now + 120_000 }), null],
  ['number 0', read({ peers: [peer('voice-0')] })?.peers, []],
  ['a leading zero', read({ peers: [peer('voice-01')] })?.peers, []],
  ['a number that is too high', read({ peers: [peer('voice-1000000')] })?.peers, []],
  ['a kind that its id denies', read({ peers: [peer('screen-send-1', { kind: 'voice' })] })?.peers, []],
  ['too many peers', read({ peers: Array.from({ length: 25 }, (_, n) => peer(`voice-${n + 1}`)) })?.peers.length, 20],
  ['no connection state', readPeer({ state: 'checking' })?.state, 'unknown'],
  ['a state of ICE', readMedia({ ice: 'checking' })?.ice, 'checking'],
  ['the longest round trip', readMedia({ rttMs: 600_000 })?.rttMs, 600_000],
  ['a longer one', readMedia({ rttMs: 600_001 })?.rttMs, undefined],
  ['negative losses', readMedia({ audioSent: { lost: -3, bytes: 5 } })?.audioSent, { bytes: 5 }],
  ['a cipher', readMedia({ dtlsCipher: 'TLS_AES_128_GCM' })?.dtlsCipher, 'TLS_AES_128_GCM'],
  ['no cipher', readMedia({ dtlsCipher: 'tls_aes' })?.dtlsCipher, undefined],
  ['a name that is too long', readMedia({ dtlsCipher: `TLS_${'A'.repeat(91)}` })?.dtlsCipher, undefined],
  ['a player', readPeer({ playback: { volume: 1.5, errorCode: 5 } })?.playback, { volume: 0, errorCode: null }],
  ['an unknown level', read({ events: [{ at: now, level: 'debug', code: 'VOICE_ON' }] })?.events, []],
  ['no event', read({ events: [{ at: now, level: 'info', code: 'VOICE_CABIN_DESTROYED' }] })?.events, []],
  ['a later exit', read({ lastVoiceExit: { at: now + 9, code: 'VOICE_CABIN_DESTROYED' } })?.lastVoiceExit, undefined],
])('a stored journal with %s', (_what, kept, expected) => {
  if (expected && typeof expected === 'object' && !Array.isArray(expected)) expect(kept).toMatchObject(expected)
  else expect(kept).toEqual(expected)
})

test('hostile journals neither throw nor bring anything along', () => {
  const fields = Object.keys(sound)
  fc.assert(
    fc.property(fc.constantFrom(...fields, 'lastVoiceExit'), fc.jsonValue(), (field, value) => {
      const kept = read({ [field]: value, nick: 'boris' })
      expect(JSON.stringify(kept)).not.toContain('boris')
      expect(kept === null || sanitizeDiagnosticsSnapshot(kept) !== null).toBe(true)
    }),
    tries(200),
  )
})

test('a long journal loses its oldest events, and only its owner reads it again', () => {
  const event = { at: now, level: 'info', code: 'AUDIO_COUNTER_RESET', peer: 'voice-3' } as const
  const events = Array.from({ length: 200 }, (_, n) => ({ ...event, at: now - 200 + n }))
  const media = {
    sampledAt: now,
    audioReceived: Object.fromEntries(['bytes', 'packets'].map((name) => [name, 2 ** 52])),
  }
  const entry = {
    ...peer('voice-3', { media, localAudio: {} }),
    dtlsCipher: 'x',
  } as unknown as CabinDiagnosticsPeerEntry
  const long = read({ events, peers: Array.from({ length: 20 }, () => entry) })!
  const bloated = { ...long, version: '1'.repeat(45_000) } as CabinDiagnosticsSnapshot
  const text = journalText('me', bloated)!
  expect(text.length).toBeLessThanOrEqual(65_536)
  expect(text.length).toBeGreaterThan(65_536 - JSON.stringify(event).length - 1)
  const { snapshot } = JSON.parse(text) as { snapshot: CabinDiagnosticsSnapshot }
  expect(snapshot.events.at(-1)).toEqual(events.at(-1))
  expect(journalText('me', { ...bloated, version: '1'.repeat(70_000) })).toBeUndefined()

  writeJournal('me', long)
  expect(readStoredJournal('me')).toEqual(long)
  expect(readStoredJournal('you')).toBeNull()
  expect(readStoredJournal('me')).toBeNull()
})

test('a report before any conversation says just that', () => {
  expect(JSON.parse(journalReport(emptyCabinDiagnosticsSnapshot()))).toEqual(emptyCabinDiagnosticsSnapshot())
})

test('the newest connections that went away are kept, unless they are back', () => {
  const entry = (id: string, removedAt: number) => ({ ...peer(id), removedAt }) as CabinDiagnosticsPeerEntry
  const old = ['voice-1', 'voice-2', 'voice-3', 'voice-4'].map((id) => entry(id, 1))
  const removed = ['voice-5', 'voice-6', 'voice-7', 'voice-3'].map((id) => entry(id, 2))
  expect(mergePreviousPeers(old, removed, new Set(['voice-2'])).map(({ id, removedAt }) => [id, removedAt])).toEqual([
    ['voice-1', 1],
    ['voice-3', 2],
    ['voice-4', 1],
    ['voice-5', 2],
    ['voice-6', 2],
    ['voice-7', 2],
  ])
})

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CabinPeerSample } from '@/cabinmedia/voice/cabinPeerSample'
import { emitVoiceNotice } from '@/cabinmedia/voice/voiceNotices'
import { cabinDiagnostics } from '@/cabins/journal/cabinDiagnostics'
import { type MusicRoomSnapshot, NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { cabinSession, sampleRobotStream } from '@/cabins/ports'
import { CallSignalSecurityError } from '@/core/protocol/elementTree'
import { useSession } from '@/core/session/sessionStore'

const room = 'music-1@groups.kavinta.test'
const rooms = { here: { ...NO_CABIN, room, voice: 'on', micOn: true } as MusicRoomSnapshot }
let told = () => {}
let samples: CabinPeerSample[] = []

cabinSession.snapshot.connect(() => rooms.here)
cabinSession.on.connect((listener) => {
  told = listener
  return () => {}
})
sampleRobotStream.connect(() => Promise.resolve(samples))

function say(change: Partial<MusicRoomSnapshot>): void {
  rooms.here = { ...rooms.here, ...change }
  told()
}
const journal = cabinDiagnostics.snapshot
const codes = () => journal().events.map(({ code, peer }) => (peer ? `${peer} ${code}` : code))
const newCodes = () => {
  const known = journal().events.length
  return () => codes().slice(known)
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  rooms.here = { ...NO_CABIN, room }
  useSession.setState({ jid: 'anna@kavinta.test', conn: 'online' })
  cabinDiagnostics.start()
})
afterEach(() => {
  useSession.setState({ jid: null })
  vi.useRealTimers()
})

test('a conversation is written down from its first moment to its last', () => {
  say({ voice: 'joining' })
  expect(codes()).toEqual([
    'SESSION_STARTED',
    'VOICE_JOINING',
    'MICROPHONE_OFF',
    'DEAFEN_OFF',
    'PTT_OFF',
    'SCREEN_AUDIO_OFF',
    'XMPP_ONLINE',
  ])
  const later = newCodes()
  say({ voice: 'on', micOn: true })
  say({ micOn: false })
  say({ micOn: true })
  useSession.setState({ conn: 'reconnecting' })
  expect(later()).toEqual(['VOICE_ON', 'MICROPHONE_ON', 'MICROPHONE_OFF', 'MICROPHONE_ON', 'XMPP_OFFLINE'])

  emitVoiceNotice('music-2@groups.kavinta.test', 'VOICE_CABIN_DEPARTED')
  expect(journal().lastVoiceExit).toBeUndefined()
  emitVoiceNotice(room, 'VOICE_CABIN_DEPARTED')
  say({ voice: 'off' })
  expect(journal()).toMatchObject({ active: false, lastVoiceExit: { code: 'VOICE_CABIN_DEPARTED' } })
  expect(codes().at(-1)).toBe('SESSION_ENDED')

  say({ voice: 'on' })
  expect(journal().lastVoiceExit?.code).toBe('VOICE_CABIN_DEPARTED')
  say({ room: 'music-2@groups.kavinta.test' })
  expect(journal()).toMatchObject({ active: true })
  expect(journal().lastVoiceExit).toBeUndefined()
  expect(cabinDiagnostics.snapshotForActiveRoom(room)).toBeNull()
})

test('only the signals of this cabin count, and the journal names nobody', () => {
  say({ voice: 'on' })
  const later = newCodes()
  cabinDiagnostics.signalRejected('music-2@groups.kavinta.test/boris', new Error('replay'))
  cabinDiagnostics.signalRejected(`${room}/boris`, new Error('Account changed'))
  const late = new CallSignalSecurityError('context', 'SIGNALING_CONTEXT_CLOCK_OUT_OF_RANGE')
  cabinDiagnostics.signalRejected(`${room}/boris`, late)
  cabinDiagnostics.recipientReviewError(room, 'RECIPIENT_REVIEW_SAVE_FAILED')
  expect(later()).toEqual([
    'SIGNALING_CONTEXT_REJECTED',
    'SIGNALING_CONTEXT_CLOCK_OUT_OF_RANGE',
    'RECIPIENT_REVIEW_SAVE_FAILED',
  ])
  expect(cabinDiagnostics.report()).not.toMatch(/boris|@/)
})

test('each connection has its number, its story and its end', async () => {
  const tracks = { live: 1, enabled: 1, muted: 0 }
  const identity = {}
  const sample = (bytes: number, change: Partial<CabinPeerSample> = {}): CabinPeerSample => ({
    identity,
    nick: 'boris',
    kind: 'tresic-send',
    state: 'connected',
    retryAttempt: 0,
    signaling: 'authenticated',
    negotiation: null,
    media: {
      sampledAt: Date.now(),
      connection: 'connected',
      ice: 'completed',
      signaling: 'authenticated-omemo',
      audioSent: { bytes },
      audioReceived: {},
      videoSent: {},
      videoReceived: {},
      dtls: 'connected',
      sampledFor: 1,
    },
    localAudio: tracks,
    remoteAudio: tracks,
    ...change,
  })
  const look = async (...next: CabinPeerSample[]) => {
    samples = next
    vi.setSystemTime(Date.now() + 3000)
    await cabinDiagnostics.refresh()
  }
  say({ voice: 'on', micOn: true })
  const later = newCodes()
  await look(sample(1))
  const named = (...list: string[]) => list.map((code) => `tresic-send-1 ${code}`)
  const met = ['PEER_ADDED', 'PEER_CONNECTED', 'SIGNALING_AUTHENTICATED', 'STATS_AVAILABLE', 'ICE_CONNECTED']
  expect(later()).toEqual(named(...met, 'DTLS_CONNECTED'))

  const traffic = newCodes()
  await look(sample(2))
  for (let times = 0; times < 4; times++) await look(sample(2))
  await look(sample(3))
  await look(sample(1))
  expect(traffic()).toEqual(named('AUDIO_SEND_STARTED', 'AUDIO_SEND_IDLE', 'AUDIO_SEND_STARTED', 'AUDIO_COUNTER_RESET'))

  const end = newCodes()
  await look(sample(1, { state: 'failed', failure: 'TRESIC_PEER_TIMEOUT', media: null }))
  expect(journal()).toMatchObject({ unavailable: true, peers: [{ failure: 'TRESIC_PEER_TIMEOUT' }] })
  await look()
  expect(end()).toEqual(
    named(
      'TRESIC_PEER_TIMEOUT',
      'PEER_FAILED',
      'STATS_UNAVAILABLE',
      'ICE_UNAVAILABLE',
      'DTLS_UNAVAILABLE',
      'PEER_REMOVED',
    ),
  )
  expect(journal()).toMatchObject({ peers: [], previousPeers: [{ id: 'tresic-send-1' }] })
  await look(sample(1))
  expect(journal()).toMatchObject({ peers: [{ id: 'tresic-send-1' }], previousPeers: [] })
})

test('signing out leaves nothing of it', async () => {
  const key = 'tremzor.cabin-diagnostics.v1'
  say({ voice: 'on' })
  vi.useRealTimers()
  await vi.waitFor(() => {
    say({ micOn: !rooms.here.micOn })
    expect(localStorage.getItem(key)).toContain('"schema":1')
  }, 5000)
  useSession.setState({ jid: null })
  expect(localStorage.getItem(key)).toBeNull()
  expect(journal()).toMatchObject({ startedAt: null, events: [] })
})

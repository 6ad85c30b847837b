import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { flushLocalIce, sendLocalIce } from '@/calls/jingle/iceCandidates'
import { noteOwnTransport } from '@/calls/jingle/negotiation'
import { notifyJingle } from '@/calls/jingle/sendJingle'
import { type Call, newCall } from '@/calls/lifecycle/call'
import { endLocally, setCurrentCall } from '@/calls/lifecycle/currentCall'
import { beginOwnRestart } from '@/calls/recovery/restartState'

vi.mock('@/calls/jingle/sendJingle', async (original) => ({
  ...(await original<object>()),
  notifyJingle: vi.fn(() => Promise.resolve()),
}))

const line = (port: number) => `candidate:1 1 udp 1 10.0.0.1 ${port} typ host`
const address = (port: number, usernameFragment: string) =>
  ({ candidate: line(port), sdpMid: '0', usernameFragment }) as RTCIceCandidate
const description = (ufrag: string, port: number) =>
  `v=0\r\ns=-\r\nt=0 0\r\nm=audio 9 UDP/TLS/RTP/SAVPF 111\r\na=mid:0\r\na=ice-ufrag:${ufrag}\r\na=ice-pwd:p\r\na=${line(port)}\r\n`

let call: Call
beforeEach(() => {
  vi.useFakeTimers()
  const session = { id: 'c1', peerJid: 'b@x', media: ['audio'], state: 'connecting', startedAt: 0 } as const
  call = newCall({ ...session, direction: 'outgoing' }, 'initiator', 'b@x/a')
  setCurrentCall(call)
})
afterEach(() => {
  endLocally(call, 'ended')
  vi.useRealTimers()
})

/** The ports of each signal, in the order in which they left. */
const sent = () =>
  vi
    .mocked(notifyJingle)
    .mock.calls.map(([, , , contents]) => [...contents.join('').matchAll(/ port="(\d+)"/g)].map(([, port]) => port))

test('own addresses follow their description, several at once, and none twice', async () => {
  for (const port of [1, 2, 3]) sendLocalIce(call, address(port, 'u'))
  await vi.advanceTimersByTimeAsync(100)
  expect(sent()).toEqual([])
  noteOwnTransport(call.negotiation, description('u', 1))
  call.negotiation.localSent = true
  flushLocalIce(call)
  expect(sent()).toEqual([['2', '3']])

  // A restart: what was found for the old credentials is of no use, and must not hold up the new ones.
  beginOwnRestart(call.restart)
  call.restart.holdLocalIce = false
  sendLocalIce(call, address(4, 'u'))
  noteOwnTransport(call.negotiation, description('new', 1))
  flushLocalIce(call)
  sendLocalIce(call, address(2, 'new'))
  await vi.advanceTimersByTimeAsync(100)
  expect(sent()).toEqual([['2', '3'], ['2']])
})

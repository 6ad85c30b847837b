import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { followConnection } from '@/cabinmedia/voice/connectionLoss'
import { newStay, setCurrentStay } from '@/cabinmedia/voice/currentStay'
import { connectPeer } from '@/cabinmedia/voice/offerAndAnswer'
import sdp from '@/calls/testing/videoOffer.sdp?raw'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { ensureContact } from '@/xmpp/roster/roster'

const room = 'music-1@groups.test'

/** Settles the offer: the member has it. */
let arrive: (result: unknown) => void
let isTooSlow = false
vi.mock('@/calls/sealing/sealedReplies', () => ({
  sendSealedCallIq: () =>
    isTooSlow
      ? Promise.reject(Object.assign(new Error('timeout'), { name: 'TimeoutError' }))
      : new Promise((resolve) => (arrive = resolve)),
}))

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal(
    'MediaStream',
    class {
      getTracks = () => []
      getAudioTracks = () => []
      getVideoTracks = () => []
    },
  )
  vi.stubGlobal(
    'RTCPeerConnection',
    class {
      iceGatheringState = 'complete'
      connectionState = 'new'
      localDescription = { type: 'offer', sdp }
      createOffer = () => Promise.resolve(this.localDescription)
      setLocalDescription = () => Promise.resolve()
      addTransceiver() {}
      close() {}
    },
  )
  useSession.getState().reset()
})
afterEach(() => {
  isTooSlow = false
  setCurrentStay(null)
  setXmpp(null)
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

let called: string[] = []

function callBoris() {
  called = []
  const session = useSession.getState()
  session.setMucOccupant(room, 'boris', true)
  session.setMucCallState(room, 'boris', true)
  const stay = newStay(room, 'anna', {}, (nick) => {
    called.push(nick)
    void connectPeer(stay, nick)
  })
  Object.assign(stay, { entered: true, joining: false, localStream: new MediaStream() })
  stay.readyNicks.add('boris')
  setCurrentStay(stay)
  void connectPeer(stay, 'boris')
  return [...stay.peers.values()][0]!
}

test('a pair that agreed but never connected begins anew', async () => {
  const peer = callBoris()
  await vi.advanceTimersByTimeAsync(0)
  arrive({})
  Object.assign(peer, { remoteSet: true })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(peer.state).toBe('failed')
  expect(called).toEqual([])
  await vi.advanceTimersByTimeAsync(16_000)
  expect(called).toEqual(['boris'])
})

test('a member who gets the offer only after the deadline is waited for, and then called again', async () => {
  const peer = callBoris()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(peer).toMatchObject({ state: 'failed', jingleReady: false })
  arrive({})
  await vi.advanceTimersByTimeAsync(1000)
  expect(peer).toMatchObject({ state: 'connecting', jingleReady: true, error: undefined })
  await vi.advanceTimersByTimeAsync(19_000)
  expect(peer).toMatchObject({ state: 'failed', initialRetry: 'scheduled' })
  await vi.advanceTimersByTimeAsync(1500)
  expect(called).toEqual(['boris'])
})

test('a member whose line is too slow is called on, ever more seldom, and doesn’t seem to come and go', async () => {
  isTooSlow = true
  const { stay } = callBoris()
  const callsWithin = async (seconds: number) => {
    called = []
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    return called.length
  }
  const isCounted = () => contactOf(room)?.callNicks?.includes('boris')
  expect(await callsWithin(10)).toBe(2)
  expect(isCounted()).toBe(false)
  useSession.getState().setMucCallState(room, 'boris', true) // he has shown himself
  expect(await callsWithin(5 * 60)).toBeGreaterThan(2)
  expect(isCounted()).toBe(true)
  await callsWithin(10 * 60)
  expect(await callsWithin(60 * 60)).toBeLessThan(8)

  stay.readyNicks.delete('boris') // he has left the voice
  expect(await callsWithin(60 * 60)).toBe(0)
})

test('a member who was given up is called as soon as a broken line is back', async () => {
  isTooSlow = true
  const session = useSession.getState()
  const connect = () => {
    setXmpp({ send: () => Promise.resolve() } as unknown as XmppClient)
    session.setOnline('anna@kavinta.test/desk')
  }
  connect()
  const { stay } = callBoris()
  stay.options.rejoinMuc = () => {
    ensureContact(room, { mucNick: 'anna' })
    session.setMucJoined(room, true)
    session.setMucCallState(room, 'boris', true)
    return Promise.resolve()
  }
  followConnection(stay)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([...stay.peers.values()]).toMatchObject([{ initialRetry: 'limit' }])

  called = []
  session.setReconnecting()
  connect()
  await vi.advanceTimersByTimeAsync(1000)
  expect(called).toEqual(['boris'])
})

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { requestJingle } from '@/calls/jingle/sendJingle'
import { type Call, newCall } from '@/calls/lifecycle/call'
import { onCallEvent, setCurrentCall } from '@/calls/lifecycle/currentCall'
import { endLocally } from '@/calls/lifecycle/currentCall'
import { takeContentReject } from '@/calls/video/addVideoContent'
import { setCamOn } from '@/calls/video/ownVideo'
import { takeContentAdd } from '@/calls/video/peerVideoContent'
import { NS } from '@/core/namespaces'
import { xml } from '@/xmpp/client/createXmppClient'

vi.mock('@/calls/jingle/sendJingle', async (original) => ({
  ...(await original<object>()),
  requestJingle: vi.fn(() => Promise.resolve({ ok: true })),
}))

const section = (kind: string, mid: string) =>
  [`m=${kind} 9 UDP/TLS/RTP/SAVPF 96`, 'c=IN IP4 0.0.0.0', `a=mid:${mid}`, 'a=ice-ufrag:u', 'a=ice-pwd:p'].join('\r\n')
const voice = `v=0\r\no=- 1 1 IN IP4 0.0.0.0\r\ns=-\r\nt=0 0\r\n${section('audio', '0')}\r\n`
const withPicture = `${voice}${section('video', '1')}\r\n`

let call: Call
let toasts: string[]
let leave: () => void
/** The camera while it is on. */
let camera: MediaStreamTrack | null

beforeEach(() => {
  vi.useFakeTimers()
  vi.mocked(requestJingle).mockClear()
  toasts = []
  camera = null
  leave = onCallEvent((event) => event.type === 'toast' && toasts.push(event.message))
})
afterEach(() => {
  endLocally(call, 'ended')
  leave()
  vi.useRealTimers()
})

function talk(role: 'initiator' | 'responder'): void {
  const session = { id: 'c1', peerJid: 'b@x', media: ['audio'], state: 'active', startedAt: 0 } as const
  call = newCall({ ...session, direction: 'outgoing' }, role, 'b@x/tremzorchat.web.1')
  Object.assign(call.negotiation, { remoteSet: true, localSent: true })
  const transceiver = { mid: '1', sender: { replaceTrack: () => Promise.resolve() } }
  const settled = () => Promise.resolve()
  const described = { type: 'offer', sdp: withPicture }
  const media = {
    pc: { signalingState: 'stable', remoteDescription: { sdp: voice }, localDescription: { sdp: voice } },
    isScreenSharing: () => false,
    isScreenTrack: () => false,
    openCamera: () => Promise.resolve((camera = { stop: () => {} } as MediaStreamTrack)),
    dropCamera: () => Promise.resolve(void (camera = null)),
    outgoingVideoTrack: () => camera,
    addVideoTransceiver: () => transceiver,
    transceiverForMid: () => transceiver,
    transceiverSummary: () => [],
    dropTransceiver: () => {},
    renegotiationOffer: () => Promise.resolve(described),
    createAnswer: () => Promise.resolve(described),
    setRemoteDescription: settled,
    rollback: settled,
    close: () => {},
  }
  Object.assign(call, { media })
  setCurrentCall(call)
}

const sent = () => vi.mocked(requestJingle).mock.calls.map(([, , action]) => action)
const reject = (text: string) =>
  takeContentReject(call, xml('jingle', {}, xml('reason', {}, xml('text', {}, text)), xml('content', { name: '1' })))

test('a program that says nothing about a picture can’t take one, and isn’t asked again', async () => {
  talk('initiator')
  await setCamOn(true)
  await vi.advanceTimersByTimeAsync(12_000)
  expect(sent()).toEqual(['content-add', 'content-remove'])
  expect(camera).toBeNull()
  await setCamOn(true)
  expect(sent()).toHaveLength(2)
  expect(toasts).toEqual(['У собеседника видео не поддерживается', 'У собеседника видео не поддерживается'])
})

test('a refusal turns the camera off; "not now" is tried again, twice', async () => {
  talk('initiator')
  await setCamOn(true)
  await reject('')
  expect([camera, toasts]).toEqual([null, ['Собеседник не принял видео']])

  await setCamOn(true)
  for (let tries = 0; tries < 3; tries++) {
    await reject('renegotiating')
    await vi.advanceTimersByTimeAsync(3000)
  }
  expect(sent()).toEqual(['content-add', 'content-add', 'content-add', 'content-add'])
  expect(camera).toBeNull()
  expect(toasts.at(-1)).toBe('Видео не включилось – попробуйте ещё раз')
})

test.each([
  ['initiator', 'content-reject'],
  ['responder', 'content-accept'],
] as const)('pictures that cross: the %s answers with %s', async (role, answer) => {
  talk(role)
  await setCamOn(true)
  const description = xml('description', { xmlns: NS.JINGLE_RTP, media: 'video' })
  const transport = xml('transport', { xmlns: NS.JINGLE_ICE_UDP })
  await takeContentAdd(call, xml('jingle', {}, xml('content', { name: '1' }, description, transport)))
  expect(sent()).toEqual(['content-add', answer])
  expect(camera).not.toBeNull()
})

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Call, newCall } from '@/calls/lifecycle/call'
import { onCallEvent, setCurrentCall } from '@/calls/lifecycle/currentCall'
import { endLocally } from '@/calls/lifecycle/currentCall'
import { noteRestartOffered } from '@/calls/recovery/restartState'
import { takeContentAccept, takeContentReject } from '@/calls/video/addVideoContent'
import { setCamOn, startScreenShare } from '@/calls/video/ownVideo'
import { takeContentAdd, takeContentModify, takeContentRemove } from '@/calls/video/peerVideoContent'
import { NS } from '@/core/namespaces'
import { wait } from '@/core/wait'
import { sendModify } from '@/calls/video/videoDirection'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'

let breakLine: () => void
/** What the peer was told. */
const sent = vi.hoisted(() => [] as string[])
/** Its program answers. */
const reply = vi.hoisted(() => vi.fn(() => Promise.resolve({ ok: true })))
vi.mock('@/calls/jingle/sendJingle', async (original) => {
  const tell = (_to: string, _sid: string, action: string, children: Element[]) => {
    const senders = action === 'content-modify' ? ` ${children[0]!.attrs.senders}` : ''
    sent.push(action + senders)
    return reply()
  }
  return { ...(await original<object>()), requestJingle: tell, notifyJingle: tell }
})

const section = (kind: string, mid: string) =>
  [`m=${kind} 9 UDP/TLS/RTP/SAVPF 96`, 'c=IN IP4 0.0.0.0', `a=mid:${mid}`, 'a=ice-ufrag:u', 'a=ice-pwd:p'].join('\r\n')
const voice = `v=0\r\no=- 1 1 IN IP4 0.0.0.0\r\ns=-\r\nt=0 0\r\n${section('audio', '0')}\r\n`

let call: Call
let toasts: string[]
let leave: () => void
/** The camera while it is on. */
let camera: MediaStreamTrack | null
let opening: Promise<void>
let screen: MediaStreamTrack | null
/** Of our next offered picture. */
let mid: string

beforeEach(() => {
  vi.useFakeTimers()
  const client = { on: (_event: string, onBreak: () => void) => (breakLine = onBreak), removeListener: () => {} }
  setXmpp(client as unknown as XmppClient)
  sent.length = 0
  toasts = []
  camera = screen = null
  mid = '1'
  opening = Promise.resolve()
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
  const sender = { track: null as MediaStreamTrack | null, replaceTrack: () => Promise.resolve() }
  const transceiver = { sender }
  const settled = () => Promise.resolve()
  const describe = () => Promise.resolve({ type: 'offer', sdp: `${voice}${section('video', mid)}\r\n` })
  const media = {
    pc: { signalingState: 'stable', remoteDescription: { sdp: voice }, localDescription: { sdp: voice } },
    startScreenShare: async () => {
      await opening
      return Boolean((screen = { stop: () => {} } as MediaStreamTrack))
    },
    screenNeedsSection: () => !call.video.content,
    isScreenSharing: () => screen !== null,
    isScreenTrack: (track: MediaStreamTrack) => track === screen,
    openCamera: async () => {
      await opening
      return (camera ??= { stop: () => {} } as MediaStreamTrack)
    },
    attachCamera: settled,
    cameraTrack: () => camera,
    dropCamera: () => Promise.resolve(void (camera = null)),
    outgoingVideoTrack: () => screen ?? camera,
    addVideoTransceiver: (track: MediaStreamTrack) => {
      sender.track = track
      return { ...transceiver, mid }
    },
    transceiverForMid: () => transceiver,
    transceiverSummary: () => [],
    dropTransceiver: () => {},
    renegotiationOffer: describe,
    createAnswer: describe,
    setRemoteDescription: settled,
    rollback: settled,
    close: () => {},
  }
  Object.assign(call, { media })
  setCurrentCall(call)
}

const reject = (text: string) =>
  takeContentReject(call, xml('jingle', {}, xml('reason', {}, xml('text', {}, text)), xml('content', { name: mid })))
const theirs = (...children: Element[]) => xml('jingle', {}, xml('content', { name: '1' }, ...children))
const picture = () =>
  theirs(xml('description', { xmlns: NS.JINGLE_RTP, media: 'video' }), xml('transport', { xmlns: NS.JINGLE_ICE_UDP }))

test('a program that says nothing about a picture can’t take one, and isn’t asked again', async () => {
  talk('initiator')
  await setCamOn(true)
  await vi.advanceTimersByTimeAsync(12_000)
  expect(sent).toEqual(['content-add', 'content-remove'])
  expect(camera).toBeNull()
  await setCamOn(true)
  expect(sent).toHaveLength(2)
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
  expect(sent).toEqual(['content-add', 'content-add', 'content-add', 'content-add'])
  expect(camera).toBeNull()
  expect(toasts.at(-1)).toBe('Видео не включилось – попробуйте ещё раз')
})

test.each([
  ['initiator', 'content-reject'],
  ['responder', 'content-accept'],
] as const)('pictures that cross: the %s answers with %s', async (role, answer) => {
  talk(role)
  await setCamOn(true)
  await takeContentAdd(call, picture())
  expect(sent).toEqual(['content-add', answer])
  expect(camera).not.toBeNull()
})

test('a picture that gave way to one which is gone by now is offered until the other side has let go of it', async () => {
  talk('responder')
  await setCamOn(true)
  await takeContentAdd(call, picture())
  mid = '2'
  await takeContentRemove(call, theirs())
  await vi.advanceTimersByTimeAsync(0)
  await takeContentAccept(call, theirs()) // the first one crossed the removal
  await reject('')
  expect(sent).toEqual(['content-add', 'content-accept', 'content-add', 'content-remove', 'content-add'])
  expect([camera, toasts]).toEqual([expect.anything(), []])
})

test('a camera that is turned on while the screen is still offered comes on after it', async () => {
  talk('initiator')
  await startScreenShare()
  void setCamOn(true)
  await vi.advanceTimersByTimeAsync(1000)
  expect(camera).toBeNull()
  const [content] = picture().getChildren('content')
  await takeContentAccept(call, xml('jingle', {}, content))
  await vi.advanceTimersByTimeAsync(100)
  expect([camera, sent]).toEqual([expect.anything(), ['content-add', 'content-modify both']])
})

test('a camera that is turned on while a restart waits for its answer comes on after that', async () => {
  talk('initiator')
  noteRestartOffered(call.restart, undefined)
  const pc = call.media!.pc as { signalingState: string }
  pc.signalingState = 'have-local-offer'
  void setCamOn(true)
  await vi.advanceTimersByTimeAsync(5000)
  pc.signalingState = 'stable'
  await vi.advanceTimersByTimeAsync(100)
  expect([sent, toasts]).toEqual([['content-add'], []])
})

test('a screen is announced when the camera went off while the user chose what to show', async () => {
  talk('initiator')
  call.video.content = { name: '1', creator: 'initiator', mid: '1' }
  await setCamOn(true)
  opening = wait(100)
  void startScreenShare()
  await setCamOn(false)
  await vi.advanceTimersByTimeAsync(100)
  expect(sent).toEqual(['content-modify initiator', 'content-modify responder', 'content-modify initiator'])
})

test('of quick presses the last one counts, whatever is still under way', async () => {
  talk('initiator')
  opening = wait(100)
  for (const on of [true, false]) void setCamOn(on)
  await vi.advanceTimersByTimeAsync(100)
  expect([camera, sent]).toEqual([null, []])

  void setCamOn(true)
  await vi.advanceTimersByTimeAsync(0)
  for (const on of [false, true]) void setCamOn(on)
  await vi.advanceTimersByTimeAsync(500)
  expect(sent).toEqual(['content-add', 'content-remove', 'content-add'])
  expect([camera, toasts]).toEqual([expect.anything(), []])
})

test('a camera that was still opening when the call ended says nothing', async () => {
  talk('initiator')
  opening = wait(100).then(() => Promise.reject(new Error('Звонок уже завершён')))
  void setCamOn(true)
  endLocally(call, 'ended')
  await vi.advanceTimersByTimeAsync(100)
  expect(toasts).toEqual([])
})

test('the peer’s message about its own picture leaves ours on, and hears of it', async () => {
  talk('initiator')
  call.video.content = { name: '1', creator: 'initiator', mid: '1' }
  await setCamOn(true)
  await takeContentModify(call, xml('jingle', {}, xml('content', { name: '1', senders: 'responder' })))
  expect(camera).not.toBeNull()
  expect(sent).toEqual(['content-modify initiator', 'content-modify both'])
})

test('a camera shows as off at once; a line that breaks just then holds up nothing that the peer hears later', async () => {
  talk('initiator')
  call.video.content = { name: '1', creator: 'initiator', mid: '1' }
  await setCamOn(true)
  const shown: boolean[] = []
  const stop = onCallEvent((event) => event.type === 'state' && shown.push(camera !== null))
  reply.mockReturnValueOnce(new Promise(() => {})) // lost
  void setCamOn(false)
  expect(shown).toEqual([false])
  stop()
  await vi.advanceTimersByTimeAsync(0)
  breakLine()
  await sendModify(call)
  expect(sent).toEqual(['content-modify initiator', 'content-modify responder', 'content-modify responder'])
})

test('what the other one couldn’t hear, since his line was away, he hears once it is back', async () => {
  talk('initiator')
  call.video.content = { name: '1', creator: 'initiator', mid: '1' }
  await setCamOn(true)
  reply.mockReturnValueOnce(new Promise(() => {}))
  void setCamOn(false)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(sent).toEqual(['content-modify initiator', 'content-modify responder', 'content-modify responder'])
})

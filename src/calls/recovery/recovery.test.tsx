import { wait } from '@/core/wait'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type JingleAnswer, requestJingle } from '@/calls/jingle/sendJingle'
import { type Call, newCall } from '@/calls/lifecycle/call'
import { currentCall, endLocally, onCallEvent, setCurrentCall } from '@/calls/lifecycle/currentCall'
import { endRecovery, onConnectionTrouble } from '@/calls/recovery/callRecovery'
import { watchNetwork } from '@/calls/recovery/networkWatch'
import { takeTransportAction } from '@/calls/recovery/peerRestart'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { type XmppClient, xml } from '@/xmpp/client/createXmppClient'
import {
  clearReconnectTimer,
  resetReconnectAttempts,
  scheduleReconnect,
  setLastLogin,
  setXmpp,
} from '@/xmpp/client/sessionRuntime'

vi.mock('@/calls/jingle/sendJingle', async (original) => ({
  ...(await original<object>()),
  requestJingle: vi.fn(),
  notifyJingle: () => Promise.resolve(),
}))

const sdp = (ufrag: string) =>
  `v=0\r\no=- 1 1 IN IP4 0.0.0.0\r\ns=-\r\nt=0 0\r\nm=audio 9 UDP/TLS/RTP/SAVPF 111\r\nc=IN IP4 0.0.0.0\r\na=mid:0\r\na=ice-ufrag:${ufrag}\r\na=ice-pwd:p\r\na=setup:active\r\n`
const transport = (ufrag: string) =>
  xml('jingle', {}, xml('content', { name: '0' }, xml('transport', { xmlns: NS.JINGLE_ICE_UDP, ufrag, pwd: 'p' })))

let call: Call
let pc: Record<string, unknown>
let end: string

beforeEach(() => {
  vi.useFakeTimers()
  setXmpp({} as XmppClient)
  useSession.getState().setOnline('anna@x/a')
  answers({ ok: true })
})
afterEach(() => {
  endLocally(call, 'ended')
  setXmpp(null)
  useSession.getState().reset()
  vi.useRealTimers()
})

const answers = (answer: JingleAnswer) =>
  vi
    .mocked(requestJingle)
    .mockClear()
    .mockImplementation((_to, _sid, _action, _children, onAcked) => Promise.resolve(answer).finally(onAcked))
const sent = () => vi.mocked(requestJingle).mock.calls.map(([, , action]) => action)

/** `gatherMs`: how long each description looks for its addresses. */
function talk(role: 'initiator' | 'responder', gatherMs = 0): void {
  const session = { id: 'c1', peerJid: 'b@x', media: ['audio'], state: 'active', startedAt: 0 } as const
  call = newCall({ ...session, direction: 'outgoing' }, role, 'b@x/tremzorchat.1')
  call.everConnected = true
  call.restart.dialect = 'replace'
  Object.assign(call.negotiation, { remoteSet: true, localSent: true, remoteUfrag: 'old' })
  pc = {
    iceConnectionState: 'failed',
    signalingState: 'stable',
    remoteDescription: { type: 'answer', sdp: sdp('old') },
  }
  const offer = { type: 'offer', sdp: sdp('ours') }
  const set = (state: string, own: object) => {
    Object.assign(pc, { signalingState: state, localDescription: own, currentLocalDescription: own })
    return Promise.resolve(own)
  }
  const describe = async (state: string) => {
    await set(state, offer)
    if (gatherMs) await wait(gatherMs)
    return offer
  }
  const media = {
    pc,
    restartIceAndOffer: () => describe('have-local-offer'),
    createAnswer: () => describe('stable'),
    rollback: () => set('stable', offer),
    setRemoteDescription: (remoteDescription: object) => {
      Object.assign(pc, { remoteDescription, signalingState: 'stable' })
      return Promise.resolve()
    },
    close: () => {},
  }
  Object.assign(call, { media })
  setCurrentCall(call)
  end = ''
  const leave = onCallEvent(
    (event) => event.type === 'state' && (end = `${event.session.state}: ${event.session.error}`),
  )
  call.cleanUps.add(() => queueMicrotask(leave))
}

test('a lost connection is restarted three times in half a minute; then the call ends', async () => {
  talk('initiator')
  onConnectionTrouble(call, 'ice failed', 'failed')
  expect(currentCall()!.session.state).toBe('connecting')
  await vi.advanceTimersByTimeAsync(29_999)
  expect(sent()).toEqual(['transport-replace', 'transport-replace', 'transport-replace'])
  await vi.advanceTimersByTimeAsync(1)
  expect([currentCall(), end]).toEqual([null, 'failed: Связь не восстановилась за 30 с'])
})

test('the peer’s new credentials mend it', async () => {
  talk('initiator')
  onConnectionTrouble(call, 'ice failed', 'failed')
  await vi.advanceTimersByTimeAsync(100)
  await takeTransportAction(call, 'transport-accept', transport('new'))
  expect((pc.remoteDescription as { sdp: string }).sdp).toContain('a=ice-ufrag:new')
  pc.iceConnectionState = 'connected'
  endRecovery(call)
  await vi.advanceTimersByTimeAsync(60_000)
  expect([currentCall()?.session.id, sent().length]).toEqual(['c1', 1])
})

test('a connection that comes back by itself keeps the credentials that the peer knows, each time', async () => {
  talk('initiator')
  const known = (call.negotiation.own = { ufrag: 'known', pwd: 'p' })
  for (let time = 1; time <= 2; time++) {
    pc.iceConnectionState = 'failed'
    onConnectionTrouble(call, 'ice failed', 'failed')
    await vi.advanceTimersByTimeAsync(100)
    expect([sent().length, call.negotiation.own.ufrag]).toEqual([time, 'ours'])
    pc.iceConnectionState = 'connected'
    endRecovery(call)
    await vi.advanceTimersByTimeAsync(5100)
    expect([call.negotiation.own, pc.signalingState]).toEqual([known, 'stable'])
  }
})

test('an answer to our restart counts although the old way was back before it', async () => {
  talk('initiator')
  onConnectionTrouble(call, 'ice failed', 'failed')
  await vi.advanceTimersByTimeAsync(100)
  pc.iceConnectionState = 'connected'
  endRecovery(call)
  await vi.advanceTimersByTimeAsync(3000)
  await takeTransportAction(call, 'transport-accept', transport('new'))
  await vi.advanceTimersByTimeAsync(10_000)
  expect(call.negotiation).toMatchObject({ own: { ufrag: 'ours' }, remoteUfrag: 'new' })
  expect(sent()).toEqual(['transport-replace'])
})

test('a program that doesn’t know our way of restarts gets the other one', async () => {
  answers({ ok: false, cond: 'feature-not-implemented', app: '', tieBreak: false })
  talk('initiator')
  onConnectionTrouble(call, 'ice failed', 'failed')
  await vi.advanceTimersByTimeAsync(100)
  expect(sent()).toEqual(['transport-replace', 'transport-info'])
})

test.each([
  ['initiator', ['transport-replace'], 'old'],
  ['responder', ['transport-replace', 'transport-accept'], 'new'],
] as const)('when both restart at once the initiator’s counts: %s', async (role, actions, ufrag) => {
  talk(role)
  onConnectionTrouble(call, 'ice failed', 'failed')
  await vi.advanceTimersByTimeAsync(1500)
  await takeTransportAction(call, 'transport-replace', transport('new'))
  expect(sent()).toEqual(actions)
  expect((pc.remoteDescription as { sdp: string }).sdp).toContain(`a=ice-ufrag:${ufrag}`)
})

test('an offer that got lost with the peer’s line is repeated once he restarts himself', async () => {
  vi.mocked(requestJingle).mockReturnValueOnce(new Promise(() => {}))
  talk('initiator')
  onConnectionTrouble(call, 'ice failed', 'failed')
  await vi.advanceTimersByTimeAsync(15_000)
  expect(sent()).toEqual(['transport-replace'])
  await takeTransportAction(call, 'transport-replace', transport('his'))
  await vi.advanceTimersByTimeAsync(2000)
  expect(sent()).toEqual(['transport-replace', 'transport-replace'])
  await takeTransportAction(call, 'transport-accept', transport('new'))
  expect((pc.remoteDescription as { sdp: string }).sdp).toContain('a=ice-ufrag:new')
})

test('without a line to the server it waits for that one, and gets one more try', async () => {
  talk('initiator')
  watchNetwork(call)
  useSession.getState().setReconnecting()
  onConnectionTrouble(call, 'ice failed', 'failed')
  await vi.advanceTimersByTimeAsync(5000)
  expect(sent()).toEqual([])
  useSession.getState().setOnline('anna@x/a')
  await vi.advanceTimersByTimeAsync(100)
  expect(sent()).toEqual(['transport-replace'])
})

test('while it looks for a way, the line to the server is never left untried for long', async () => {
  talk('initiator')
  useSession.getState().setReconnecting()
  resetReconnectAttempts()
  setLastLogin({ user: 'anna', password: 'secret', domain: 'x', url: '' })
  onConnectionTrouble(call, 'ice failed', 'failed')
  const reconnect = vi.fn(() => Promise.reject(new Error('no line')))
  scheduleReconnect(reconnect)
  for (let tries = 0; tries < 7; tries++) {
    reconnect.mockClear()
    await vi.advanceTimersByTimeAsync(4000)
    expect(reconnect).toHaveBeenCalled()
  }
  clearReconnectTimer()
  setLastLogin(null)
})

test.each([
  ['a device that was there before isn’t taken for the one in the call', 'b@x/tremzorchat.2', 'b@x/tremzorchat.1'],
  ['a new one is', 'b@x/tremzorchat.3', 'b@x/tremzorchat.3'],
])('after a break of the own line %s', (_rule, back, followed) => {
  const { setContacts, setReconnecting, setOnline, setResourceOnline } = useSession.getState()
  const resources = ['b@x/tremzorchat.1', 'b@x/tremzorchat.2']
  setContacts([{ jid: 'b@x', name: 'Борис', subscription: 'both', resources }])
  talk('initiator')
  watchNetwork(call)
  setReconnecting()
  setOnline('anna@x/a')
  expect(useSession.getState().contacts[0]!.resources).toEqual([])
  setResourceOnline(back, true)
  expect(call.peerFullJid).toBe(followed)
})

test.each([
  ['of this program is no restart', 'b@x/tremzorchat.1', []],
  ['of another one is', 'b@x/other', ['transport-info']],
])('an address alone with new credentials, %s', async (_rule, device, answers) => {
  talk('initiator')
  call.peerFullJid = device
  Object.assign(pc, { iceConnectionState: 'connected' })
  await takeTransportAction(call, 'transport-info', transport('lost'))
  expect(sent()).toEqual(answers)
})

test('the answer to the peer’s restart still leaves when the connection is back before it', async () => {
  talk('responder', 1000)
  onConnectionTrouble(call, 'ice failed', 'failed')
  await vi.advanceTimersByTimeAsync(1600)
  void takeTransportAction(call, 'transport-replace', transport('new'))
  await vi.advanceTimersByTimeAsync(100)
  pc.iceConnectionState = 'connected'
  endRecovery(call)
  await vi.advanceTimersByTimeAsync(2000)
  expect([sent(), call.restart.turn]).toEqual([['transport-accept'], undefined])
})

test('the peer’s next restart is answered, too, when the reply to our last answer got lost with his line', async () => {
  talk('responder')
  vi.mocked(requestJingle).mockReturnValueOnce(new Promise(() => {}))
  void takeTransportAction(call, 'transport-replace', transport('first'))
  await vi.advanceTimersByTimeAsync(5000)
  await takeTransportAction(call, 'transport-replace', transport('second'))
  expect(sent()).toEqual(['transport-accept', 'transport-accept'])
})

test('a search for addresses that fails costs no later try', async () => {
  talk('initiator')
  onConnectionTrouble(call, 'ice failed', 'failed')
  await vi.advanceTimersByTimeAsync(100)
  vi.spyOn(call.media!, 'restartIceAndOffer').mockRejectedValueOnce(new Error('closed'))
  await vi.advanceTimersByTimeAsync(16_000)
  expect(sent()).toEqual(['transport-replace', 'transport-replace'])
})

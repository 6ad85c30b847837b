import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import * as jingle from '@/calls/jingle/sendJingle'
import { takeCallIq } from '@/calls/jingle/takeCallIq'
import { noteMissed } from '@/calls/lifecycle/callNotes'
import { type Call, newCall } from '@/calls/lifecycle/call'
import type { CallDirection, CallState } from '@/calls/lifecycle/callSession'
import { callStep, type CallStep, proposal, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { currentCall, endLocally, onCallEvent, setCurrentCall } from '@/calls/lifecycle/currentCall'
import { noteRefusal } from '@/calls/lifecycle/dealtCalls'
import { noteCallsWhileAway } from '@/calls/lifecycle/callsWhileAway'
import { rejectIncoming } from '@/calls/lifecycle/endCall'
import { muteForTalkElsewhere, noteTalkElsewhere, tellOwnRoomTalk } from '@/calls/lifecycle/ownTalks'
import { startOutgoing } from '@/calls/lifecycle/startCall'
import { takeCallMessage } from '@/calls/lifecycle/takeCallMessage'
import { forgetAccountValues } from '@/core/account/perAccount'
import { NS } from '@/core/namespaces'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { serverNow } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { messagesWith } from '@/core/session/storedMessages'
import { wait } from '@/core/wait'
import { isUserAway } from '@/core/window/userAway'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setDomain, setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'

vi.mock('@/calls/sealing/openCallIq', async (original) => ({
  ...(await original<object>()),
  isAuthenticatedCallIq: () => true,
}))
vi.mock('@/calls/jingle/sendJingle', { spy: true })
vi.mock('@/crypto/control/openControl', async (original) => ({
  ...(await original<object>()),
  controlAge: () => 0,
  isSaidHere: ({ attrs }: Element) => attrs.from === `${ANNA}/here`,
}))
vi.mock('@/calls/lifecycle/callMessages', async (original) => ({
  ...(await original<object>()),
  sendCallNotice: vi.fn(() => Promise.resolve()),
}))

const ANNA = 'anna@kavinta.test'
const BORIS = 'boris@kavinta.test'

beforeEach(() => {
  useChatPrefs.setState({ byJid: {} })
  setLocalJid(`${ANNA}/here`)
  useSession.getState().setOnline(`${ANNA}/here`)
  const resources = [`${BORIS}/a`, `${BORIS}/b`]
  useSession.getState().setContacts([{ jid: BORIS, name: 'Boris', subscription: 'both', resources }])
})
afterEach(() => {
  setLocalJid(null)
  useSession.getState().reset()
})

interface Case {
  call: `${CallDirection} ${CallState}`
  step: CallStep
  from?: string
  id?: string
  gives: string
  missed?: true
}

function begin(start: Case['call']): Call {
  const [direction, state] = start.split(' ') as [CallDirection, CallState]
  const session = { id: 'c1', peerJid: BORIS, direction, media: ['audio'], state, startedAt: Date.now() } as const
  const call = newCall(session, direction === 'outgoing' ? 'initiator' : 'responder', `${BORIS}/a`)
  call.acceptedHere = direction === 'incoming' && state !== 'ringing'
  call.everConnected = state === 'active'
  setCurrentCall(call)
  return call
}

test('a call that was answered on another device rings here no more, also when that was heard before the call', () => {
  const invited = (id: string) => {
    takeCallMessage(xml('message', { from: `${BORIS}/a` }, proposal(id, ['audio'])))
    return currentCall()?.session.state
  }
  takeCallMessage(xml('message', { from: `${ANNA}/there` }, callStep('accept', 'answered')))
  expect(invited('answered')).toBeUndefined()
  expect(invited('next')).toBe('ringing')
  endLocally(currentCall()!, 'ended')
})

test('whoever talks on another own device enters a voice without his microphone, once for each talk', () => {
  forgetAccountValues()
  const { patch } = useSettings.getState()
  const hears = (step: CallStep, id: string) =>
    takeCallMessage(xml('message', { from: `${ANNA}/there` }, callStep(step, id)))
  const isMutedAtEntry = () => {
    patch({ cabinMicMuted: false })
    muteForTalkElsewhere()
    return useSettings.getState().cabinMicMuted
  }
  hears('accept', 'over')
  hears('finish', 'over')
  expect(isMutedAtEntry()).toBe(false)
  hears('accept', 'talk')
  expect(isMutedAtEntry()).toBe(true)
  hears('accept', 'talk') // said again, as this device showed up
  expect(isMutedAtEntry()).toBe(false) // he has turned it on himself
})

test.each([
  ['that talks elsewhere', 'there', ['here', 'there'], true],
  ['that died in the talk', 'there', ['here'], false],
  ['which is this one, before it started anew', 'here', ['here'], false],
])(
  'the word of a device %s shuts the microphone in a cabin only while it is true',
  (_which, device, online, isMuted) => {
    forgetAccountValues()
    useSettings.getState().patch({ cabinMicMuted: false })
    const resources = online.map((name) => `${ANNA}/${name}`)
    useSession.getState().setContacts([{ jid: ANNA, name: 'Избранное', resources }])
    takeCallMessage(xml('message', { from: `${ANNA}/${device}` }, callStep('accept', 'talk')))
    muteForTalkElsewhere()
    expect(useSettings.getState().cabinMicMuted).toBe(isMuted)
  },
)

test('of two own devices that enter rooms at once the later one is heard', () => {
  forgetAccountValues()
  const before = serverNow() - 300
  tellOwnRoomTalk()
  expect(noteTalkElsewhere('slow', before, `${ANNA}/there`)).toBe(false)
  expect(noteTalkElsewhere('later', serverNow() + 1, `${ANNA}/there`)).toBe(true)
})

test('the archive tells of a call that rang here only where nobody saw its end', () => {
  const ring = (id: string) => takeCallMessage(xml('message', { from: `${BORIS}/a` }, proposal(id, ['audio'])))
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const ts = Date.now()
  ring('call-seen')
  takeCallMessage(xml('message', { from: `${BORIS}/a` }, callStep('retract', 'call-seen')))
  useSession.setState({ messages: {} }) // he deletes the line
  ring('call-slept')
  vi.setSystemTime(ts + 3_600_000)
  vi.advanceTimersByTime(60_000) // the timer of the call goes on where it stopped
  for (const id of ['call-seen', 'call-slept', 'call-slept']) noteCallsWhileAway([{ from: `${BORIS}/a`, id, ts }])
  expect(messagesWith(BORIS)).toMatchObject([{ body: '📞 Вам звонили', ts }])
})

test('who called twice isn’t heard again once the line about it is deleted', () => {
  const ts = Date.now() - 3_600_000
  const readArchive = () =>
    noteCallsWhileAway(['call-first', 'call-second'].map((id) => ({ from: `${BORIS}/a`, id, ts })))
  readArchive()
  expect(messagesWith(BORIS)).toHaveLength(1)
  useSession.setState({ messages: {} })
  readArchive()
  expect(messagesWith(BORIS)).toEqual([])
})

const TAKEN = 'ended: Вы ответили в другом месте'

test.each<Case>([
  { call: 'outgoing proposing', step: 'ringing', gives: 'ringing' },
  { call: 'outgoing ringing', step: 'busy', gives: 'failed: Собеседник сейчас в другом звонке' },
  { call: 'outgoing ringing', step: 'reject', gives: 'ended' },
  { call: 'outgoing ringing', step: 'reject', from: 'eve@kavinta.test/a', gives: 'ringing' },
  { call: 'outgoing ringing', step: 'reject', id: 'another', gives: 'ringing' },
  { call: 'outgoing ringing', step: 'finish', gives: 'ringing' },
  { call: 'outgoing active', step: 'busy', gives: 'active' },
  { call: 'incoming ringing', step: 'retract', gives: 'ended', missed: true },
  { call: 'incoming connecting', step: 'retract', gives: 'ended: Собеседник уже положил трубку', missed: true },
  { call: 'incoming ringing', step: 'accept', from: `${ANNA}/there`, gives: TAKEN },
  { call: 'incoming ringing', step: 'accept', gives: TAKEN },
  { call: 'incoming ringing', step: 'reject', from: `${ANNA}/there`, gives: 'ended' },
  { call: 'incoming connecting', step: 'accept', from: `${ANNA}/here`, gives: 'connecting' },
  // The caller tells all devices that one has answered.
  { call: 'incoming ringing', step: 'accept', from: 'eve@kavinta.test/a', gives: 'ringing' },
  { call: 'incoming ringing', step: 'accept', id: 'another', gives: 'ringing' },
  { call: 'incoming connecting', step: 'accept', gives: 'connecting' },
  { call: 'outgoing ringing', step: 'accept', from: `${ANNA}/there`, gives: 'ringing' },
  { call: 'incoming active', step: 'finish', gives: 'ended' },
  // Two of his devices answered, and the one that we don't talk to gives up.
  { call: 'outgoing active', step: 'finish', from: `${BORIS}/b`, gives: 'active' },
  // He answered on one device, and silences the other one, which rang on.
  { call: 'outgoing active', step: 'reject', from: `${BORIS}/b`, gives: 'active' },
  { call: 'outgoing connecting', step: 'reject', from: `${BORIS}/b`, gives: 'connecting' },
  { call: 'outgoing connecting', step: 'reject', gives: 'ended' },
])('$call, $step from ${from}: $gives', ({ call: start, step, from = `${BORIS}/a`, id = 'c1', gives, missed }) => {
  begin(start)
  let last = currentCall()!.session
  const leave = onCallEvent((event) => event.type === 'state' && (last = event.session))
  takeCallMessage(xml('message', { from }, callStep(step, id)))
  leave()
  expect(last.error ? `${last.state}: ${last.error}` : last.state).toBe(gives)
  const notes = Object.values(useSession.getState().messages).flat()
  expect(notes.map(({ callEvent }) => callEvent)).toEqual(missed ? ['missed'] : [])
})

test('a call that nobody took has its number at the chat, and tells that nobody is there', async () => {
  const unread = () => useSession.getState().totalUnread()
  window.dispatchEvent(new Event('keydown'))
  await wait(5)
  begin('incoming ringing')
  expect(isUserAway()).toBe(false)
  takeCallMessage(xml('message', { from: `${BORIS}/a` }, callStep('retract', 'c1')))
  await vi.waitFor(() => expect(unread()).toBe(1))
  expect(isUserAway()).toBe(true)
  window.dispatchEvent(new Event('keydown'))
  expect(isUserAway()).toBe(false)
})

test('whoever answered and hangs up before his microphone is open ends the call', () => {
  begin('outgoing ringing')
  for (const step of ['accept', 'finish'] as const)
    takeCallMessage(xml('message', { from: `${BORIS}/a` }, callStep(step, 'c1')))
  expect(currentCall()).toBeNull()
})

test('a goodbye counts from any device while it is only guessed which one is in the call', () => {
  const call = begin('outgoing active')
  call.restart.peerGuessed = true
  takeCallMessage(xml('message', { from: `${BORIS}/b` }, callStep('finish', 'c1')))
  expect(currentCall()).toBeNull()
})

test.each([
  // His program died, or its goodbye got lost.
  ['incoming ringing', 'b', 'c2', 'c2'],
  ['incoming connecting', 'b', 'c3', 'c3'],
  ['outgoing connecting', 'b', 'c4', 'c4'],
  ['incoming active', 'a', 'c5', 'c5'],
  ['incoming active', 'b', 'c6', 'c1'],
] as const)('%s, and the same person calls again from %s as %s: %s', (start, device, again, id) => {
  begin(start)
  takeCallMessage(xml('message', { from: `${BORIS}/${device}` }, callStep('propose', again)))
  expect(currentCall()!.session.id).toBe(id)
  endLocally(currentCall()!, 'ended')
})

test('whoever moves a talk to his other device is heard there, also when its call overtakes the goodbye', async () => {
  begin('incoming active')
  takeCallMessage(xml('message', { from: `${BORIS}/b` }, callStep('propose', 'c9')))
  takeCallMessage(xml('message', { from: `${BORIS}/a` }, callStep('finish', 'c1')))
  await expect.poll(() => currentCall()?.session).toMatchObject({ id: 'c9', state: 'ringing' })
  endLocally(currentCall()!, 'ended')
})

test('when two calls cross, the one that is taken opens no camera that the user didn’t ask for, and the other isn’t missed', () => {
  vi.mocked(sendCallNotice).mockClear()
  begin('outgoing ringing')
  const description = (media: string) => xml('description', { xmlns: NS.JINGLE_RTP, media })
  const propose = callStep('propose', 'c0', description('audio'), description('video'))
  takeCallMessage(xml('message', { from: `${BORIS}/a` }, propose))
  expect(currentCall()!.session).toMatchObject({ id: 'c0', media: ['audio'] })
  endLocally(currentCall()!, 'ended')

  // Another device of his rang meanwhile.
  const [to, step] = vi.mocked(sendCallNotice).mock.calls.find(([, { attrs }]) => attrs.id === 'c1')!
  expect(to).toBe(BORIS)
  begin('incoming ringing')
  takeCallMessage(xml('message', { from: `${BORIS}/a` }, step))
  expect([currentCall(), messagesWith(BORIS)]).toEqual([null, []])
})

test('whoever calls back, as his program has just started, hears of the call that he missed', () => {
  const call = begin('outgoing ringing')
  takeCallMessage(xml('message', { from: `${BORIS}/a` }, callStep('propose', 'c7')))
  expect(currentCall()).toBe(call)
  const [to, step] = vi.mocked(sendCallNotice).mock.lastCall!
  expect([to, step.name, step.attrs.id]).toEqual([`${BORIS}/a`, 'propose', 'c1'])
  endLocally(call, 'ended')
})

test('whoever missed that he was declined hears it again, and a call back isn’t lost to his', () => {
  begin('incoming ringing')
  rejectIncoming()
  const back = { ...begin('outgoing ringing').session, id: 'c20' }
  const sayAgain = vi.fn(() => Promise.resolve())
  Object.assign(currentCall()!, { session: back, lastWord: sayAgain })
  takeCallMessage(xml('message', { from: `${BORIS}/b` }, callStep('propose', 'c1')))
  const [to, step] = vi.mocked(sendCallNotice).mock.lastCall!
  expect([to, step.name, step.attrs.id]).toEqual([`${BORIS}/b`, 'reject', 'c1'])
  expect(sayAgain).toHaveBeenCalledOnce()
  endLocally(currentCall()!, 'ended')
})

test('a call that rang out here and was then taken on the computer wasn’t missed', () => {
  noteMissed({ id: 'c10', peerJid: BORIS })
  expect(messagesWith(BORIS)).toHaveLength(1)
  takeCallMessage(xml('message', { from: `${ANNA}/there` }, callStep('accept', 'c10')))
  expect(messagesWith(BORIS)).toEqual([])
})

test('a call that was declined before the program knew of it doesn’t ring, and its caller hears so', () => {
  noteRefusal(callStep('reject', 'c8'))
  vi.mocked(sendCallNotice).mockClear()
  takeCallMessage(xml('message', { from: `${BORIS}/a` }, callStep('propose', 'c8')))
  expect(currentCall()).toBeNull()
  const told = vi.mocked(sendCallNotice).mock.calls.map(([to, step]) => `${to}: ${step.name} ${step.attrs.id}`)
  expect(told).toEqual([`${ANNA}: reject c8`, `${BORIS}/a: reject c8`])
})

test.each([
  [
    'outgoing connecting',
    'connectivity-error',
    'failed: Сеть не пропустила звонок. Попробуйте другую, например мобильный интернет',
  ],
  ['outgoing active', 'connectivity-error', 'failed: Связь с собеседником прервалась. Позвоните ещё раз'],
  ['outgoing active', 'media-error', 'ended: Звонок прервался у собеседника. Позвоните ещё раз'],
  ['outgoing active', 'success', 'ended: undefined'],
] as const)('%s, and the peer’s program ends it for %s: the user reads a sentence', (start, reason, told) => {
  begin(start)
  let last = ''
  const leave = onCallEvent((event) => {
    if (event.type === 'state') last = `${event.session.state}: ${event.session.error}`
  })
  const end = xml(
    'jingle',
    { xmlns: NS.JINGLE, sid: 'c1', action: 'session-terminate' },
    xml('reason', {}, xml(reason)),
  )
  takeCallIq(xml('iq', { type: 'set', from: `${BORIS}/a` }, end))
  leave()
  expect(last).toBe(told)
})

test.each<[Case['call'], device: string, sid: string, isTold: boolean]>([
  ['outgoing active', `${BORIS}/a`, 'c1', true],
  ['incoming active', `${BORIS}/a`, 'c1', true],
  ['outgoing connecting', `${BORIS}/a`, 'c1', true],
  ['incoming connecting', `${BORIS}/a`, 'c1', false], // another device of the user may have it
  ['outgoing active', 'eve@kavinta.test/a', 'c1', false],
  ['outgoing active', `${BORIS}/a`, 'c2', false],
])('%s and over, and %s wants to mend %s: he hears that it is over: %s', (start, from, sid, isTold) => {
  endLocally(begin(start), 'ended')
  const written = vi.spyOn(jingle, 'notifyJingle').mockResolvedValue()
  for (const action of ['transport-info', 'session-terminate'])
    takeCallIq(xml('iq', { type: 'set', from }, xml('jingle', { xmlns: NS.JINGLE, sid, action })))
  expect(written.mock.calls.map(([to, id, action]) => [to, id, action])).toEqual(
    isTold ? [[from, sid, 'session-terminate']] : [],
  )
  written.mockRestore()
})

test.each([
  ['signs in', {} as XmppClient],
  ['waits for its next try', null],
])('whoever calls while the line %s reads just that', async (_what, client) => {
  setXmpp(client)
  useSession.getState().setReconnecting()
  await expect(startOutgoing(BORIS, ['audio'])).rejects.toThrow('Нет связи с сервером')
  expect(currentCall()).toBeNull()
  setXmpp(null)
})

test('whoever calls on a line that answers no more reads so, and no call stays on the screen', async () => {
  vi.useFakeTimers()
  setDomain('kavinta.test')
  setXmpp({ on() {}, removeListener() {}, send: () => Promise.resolve() } as unknown as XmppClient)
  const told: string[] = []
  const leave = onCallEvent((event) => {
    if (event.type === 'state') told.push(event.session.state)
    else if (event.type === 'toast') told.push(event.message)
  })
  const calling = startOutgoing(BORIS, ['audio'])
  await vi.advanceTimersByTimeAsync(6000)
  await calling
  leave()
  vi.useRealTimers()
  expect(told).toEqual(['proposing', 'ended', 'Нет связи с сервером. Позвоните, когда она вернётся'])
  setXmpp(null)
})

test.each(['none', 'to'])('whoever isn’t accepted yet reads so instead of calling: %s', async (subscription) => {
  setXmpp({} as XmppClient)
  useSession.getState().setContacts([{ jid: BORIS, name: 'Boris', subscription }])
  await expect(startOutgoing(BORIS, ['audio'])).rejects.toThrow('когда собеседник примет вас в контакты')
  expect(currentCall()).toBeNull()
  setXmpp(null)
})

test.each([
  ['nobody decides: the first gets the call', false, 'a'],
  ['the server gives the voice to the later one', true, 'b'],
])('two devices answer at once, and %s', (_, coordinated, winner) => {
  const call = begin('outgoing connecting')
  call.voice = { coordinated, current: () => true, release: () => {} }
  call.negotiation.offering = new Promise(() => {})
  takeCallMessage(xml('message', { from: `${BORIS}/b` }, callStep('proceed', 'c1')))
  for (const device of ['a', 'b']) {
    const goodbye = xml('jingle', { xmlns: NS.JINGLE, sid: 'c1', action: 'session-terminate' })
    if (device !== winner) takeCallIq(xml('iq', { type: 'set', from: `${BORIS}/${device}` }, goodbye))
  }
  expect(currentCall()).toBe(call)
  expect(call.peerFullJid).toBe(`${BORIS}/${winner}`)
  endLocally(call, 'ended')
})

test.each([
  ['outgoing connecting', 'Собеседник ответил отказом на запрос – ждём соединение…'],
  ['outgoing active', undefined],
] as const)('a late refusal of the offer of an %s call tells: %s', (state, error) => {
  const call = begin(state)
  for (const ids of [call.negotiation.sentIqIds, call.negotiation.criticalIqIds]) ids.add('q1')
  const reason = xml('error', { type: 'wait' }, xml('recipient-unavailable'))
  takeCallIq(xml('iq', { type: 'error', from: `${BORIS}/a`, id: 'q1' }, reason))
  expect(call.session.error).toBe(error)
})

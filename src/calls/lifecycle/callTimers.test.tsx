import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { newCall } from '@/calls/lifecycle/call'
import { callStep } from '@/calls/lifecycle/callMessages'
import type { CallDirection, CallState } from '@/calls/lifecycle/callSession'
import { currentCall, onCallEvent, setCurrentCall } from '@/calls/lifecycle/currentCall'
import { armNoAnswer, dropStaleRinging } from '@/calls/lifecycle/noAnswer'
import { takeCallMessage } from '@/calls/lifecycle/takeCallMessage'
import { armConnecting, onConnectionTrouble } from '@/calls/recovery/callRecovery'
import { useSession } from '@/core/session/sessionStore'
import { xml } from '@/xmpp/client/createXmppClient'

const PEER = 'boris@kavinta.test'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  useSession.getState().reset()
})

function begin(direction: CallDirection, state: CallState) {
  const session = { id: 'c1', peerJid: PEER, direction, media: ['audio'], state, startedAt: Date.now() } as const
  const call = newCall(session, direction === 'outgoing' ? 'initiator' : 'responder', `${PEER}/a`)
  setCurrentCall(call)
  let end = ''
  const leave = onCallEvent((event) => {
    if (event.type === 'state') end = `${event.session.state}: ${event.session.error}`
  })
  return { call, ended: () => (currentCall() ? 'still there' : (leave(), end)) }
}

test.each([
  ['a phone that sleeps', [], 45_000],
  ['a browser tab', [`${PEER}/tremzorchat.web.1`], 45_000],
  ['a program that runs', [`${PEER}/tremzorchat.1`], 25_000],
])('a call that nobody takes is withdrawn: %s', async (_case, resources, ms) => {
  useSession.getState().setOnline('anna@kavinta.test/a')
  useSession.getState().setContacts([{ jid: PEER, name: 'Boris', resources }])
  const { call, ended } = begin('outgoing', 'ringing')
  armNoAnswer(call)
  await vi.advanceTimersByTimeAsync(ms - 1)
  expect(ended()).toBe('still there')
  await vi.advanceTimersByTimeAsync(1)
  expect(ended()).toBe('ended: Не ответили')
  expect(Object.values(useSession.getState().messages).flat()).toMatchObject([{ callEvent: 'no-answer', mine: true }])
})

test('whoever answered has a minute for his microphone, however often he says so', async () => {
  const { call, ended } = begin('outgoing', 'ringing')
  const answers = () => takeCallMessage(xml('message', { from: `${PEER}/a` }, callStep('accept', 'c1')))
  armNoAnswer(call)
  await vi.advanceTimersByTimeAsync(44_000)
  answers()
  await vi.advanceTimersByTimeAsync(59_999)
  answers()
  dropStaleRinging() // the caller looks at the page again
  expect(ended()).toBe('still there')
  await vi.advanceTimersByTimeAsync(1)
  expect(ended()).toBe('ended: Собеседник ответил, но его микрофон не включился')
})

test('without a line nobody says that a call was missed: another device may have taken it', async () => {
  useSession.getState().setOnline('anna@kavinta.test/a')
  const { call, ended } = begin('incoming', 'ringing')
  armNoAnswer(call)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(ended()).toBe('ended: Пропущенный звонок')
  expect(useSession.getState().messages).toEqual({})
})

test('a page that slept doesn’t ring on for a call that is long over', () => {
  const { ended } = begin('incoming', 'ringing')
  vi.advanceTimersByTime(76_000)
  dropStaleRinging()
  expect(ended()).toBe('ended: Пропущенный звонок')
})

test('an answered call that never connects ends by itself', async () => {
  const { call, ended } = begin('outgoing', 'connecting')
  armConnecting(call)
  await vi.advanceTimersByTimeAsync(59_999)
  expect(ended()).toBe('still there')
  await vi.advanceTimersByTimeAsync(1)
  expect(ended()).toBe('failed: Связь потеряна (нет ответа)')
})

test('trouble before the first connection has eight seconds to pass, and a later one again', async () => {
  const { call, ended } = begin('outgoing', 'connecting')
  const pc = { connectionState: 'connecting', iceConnectionState: 'checking' }
  Object.assign(call, { media: { pc, close: () => {} } })
  onConnectionTrouble(call, 'ice disconnected', 'disconnected')
  await vi.advanceTimersByTimeAsync(8000)
  expect(ended()).toBe('still there')
  pc.iceConnectionState = 'failed'
  onConnectionTrouble(call, 'ice failed', 'failed')
  await vi.advanceTimersByTimeAsync(8000)
  expect(ended()).toBe('failed: Сеть не пропустила звонок. Попробуйте другую, например мобильный интернет')
})

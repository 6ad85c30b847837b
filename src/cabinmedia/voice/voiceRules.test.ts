import { expect, onTestFinished, test, vi } from 'vitest'
import { AWAY_FLAT_CHECKS, awayLivenessStep, inboundActivity } from '@/cabinmedia/voice/away'
import { isRetryableError, PEER_CONNECT_TIMEOUT_TEXT, signalingFailureCode } from '@/cabinmedia/voice/failureCodes'
import { initiateDecision } from '@/cabinmedia/voice/initiateDecision'
import {
  peerPresenceAction,
  peerRecoveryPlan,
  recoveryLead,
  restartFailureAction,
  senderMayRestart,
} from '@/cabinmedia/voice/recoveryRules'
import { hasCabinVoiceRoom, mayAddVoicePeer } from '@/cabinmedia/voice/voiceLimit'
import { requireSupport } from '@/calls/sealing/callSupport'
import { CallSignalSecurityError } from '@/core/protocol/elementTree'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'

const anna = 'room@groups.test/anna'
const boris = 'room@groups.test/boris'
const offered = {
  direction: 'outgoing',
  remoteSet: false,
  state: 'connecting',
  jingleReady: false,
  initiateSentAt: 1000,
} as const

test('of two offers that cross both sides keep the same one', () => {
  expect(initiateDecision(offered, anna, boris, 500)).toBe('accept')
  expect(initiateDecision(offered, boris, anna, 500)).toBe('decline')
})

test('who came back after our offer never saw it; who only pressed a button did', () => {
  expect(initiateDecision(offered, boris, anna, 2000)).toBe('accept')
  expect(initiateDecision({ ...offered, jingleReady: true }, boris, anna, 2000)).toBe('decline')
  expect(initiateDecision({ ...offered, state: 'failed' }, boris, anna, 500)).toBe('accept')
  expect(initiateDecision(undefined, boris, anna, 0)).toBe('accept')
})

test('one of a pair mends, the other one waits', () => {
  expect([recoveryLead(anna, boris), recoveryLead(boris, anna)]).toEqual([false, true])
  expect([peerRecoveryPlan(false, true), peerRecoveryPlan(true, true), peerRecoveryPlan(true, false)]).toEqual([
    'wait',
    'ice-restart',
    'renegotiate',
  ])
  expect([restartFailureAction(true), restartFailureAction(false, true, false), restartFailureAction(false)]).toEqual([
    'defer',
    'await',
    'renegotiate',
  ])
  expect([senderMayRestart(false, 1000, 31_000), senderMayRestart(false, 1000, 31_001)]).toEqual([true, false])
  expect(senderMayRestart(false, undefined, 0)).toBe(false)
})

test('a member who shows himself again gets a new session only where the old one is of no use', () => {
  const peer = { ...offered, awaitingReturn: false, recovering: false }
  expect(peerPresenceAction(peer, 3999)).toBe('none')
  expect(peerPresenceAction(peer, 4000)).toBe('reconnect')
  expect(peerPresenceAction({ ...peer, jingleReady: true }, 9000)).toBe('none')
  expect(peerPresenceAction({ ...peer, state: 'failed' }, 0)).toBe('reconnect')
  expect(peerPresenceAction({ ...peer, state: 'failed', awaitingReturn: true }, 0)).toBe('follow')
})

test.each([
  [PEER_CONNECT_TIMEOUT_TEXT, 'PEER_CONNECT_TIMEOUT'],
  ['service-unavailable - nobody there', 'SIGNALING_SERVICE_UNAVAILABLE'],
  ['service-unavailable-ish', 'SIGNALING_SERVICE_UNAVAILABLE'],
  ['not-authorized: Не подтверждён', 'SIGNALING_REJECTED'],
  ['Call participant changed during discovery', 'SIGNALING_CONTEXT_ROUTE_MISMATCH'],
  ['Для защищённого звонка обновите приложение', 'SIGNALING_CAPABILITY_UNAVAILABLE'],
  ['Не удалось проверить участника каюты', 'SIGNALING_IDENTITY_REJECTED'],
  ['Истекло время ожидания ключа', 'SIGNALING_TIMEOUT'],
  ['Некорректные параметры медиапотока', 'NEGOTIATION_FAILED'],
])('the journal calls "%s" %s', (text, code) => expect(signalingFailureCode(text)).toBe(code))

test('only what may pass by itself is tried again', () => {
  expect(isRetryableError(Object.assign(new Error(), { name: 'TimeoutError' }))).toBe(true)
  expect(isRetryableError(Object.assign(new Error(), { condition: 'recipient-unavailable' }))).toBe(true)
  expect(isRetryableError(Object.assign(new Error(), { condition: 'not-authorized' }))).toBe(false)
  expect(isRetryableError(new CallSignalSecurityError('service-unavailable'))).toBe(false)
})

test('whoever doesn’t say in time whether he understands encrypted calls is asked again', async () => {
  vi.useFakeTimers()
  setLocalJid('anna@kavinta.test/desk')
  setXmpp({ iqCaller: { request: () => new Promise(() => {}) } } as unknown as XmppClient)
  onTestFinished(() => {
    vi.useRealTimers()
    setLocalJid(null)
    setXmpp(null)
  })
  const refusal = requireSupport('boris@kavinta.test/phone').catch((error: unknown) => error)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(isRetryableError(await refusal)).toBe(true)
})

test('who is away stays as long as anything comes from him', () => {
  const pair = { type: 'candidate-pair', state: 'succeeded', bytesReceived: 5, requestsReceived: 2 }
  expect(inboundActivity([{ type: 'transport', bytesReceived: 100 }, pair])).toBe(102)
  expect(inboundActivity([pair, { ...pair, state: 'waiting' }])).toBe(7)
  expect(inboundActivity([{ type: 'codec' }])).toBeNull()
  let step = { flat: 0, gone: false }
  for (let check = 0; check < AWAY_FLAT_CHECKS; check++) step = awayLivenessStep(7, 7, step.flat)
  expect(step.gone).toBe(true)
  expect(awayLivenessStep(7, 8, 2)).toEqual({ flat: 0, gone: false })
})

test('ten people find a place, each with nine others', () => {
  const nicks = Array.from({ length: 9 }, (_, at) => `n${at}`)
  expect(hasCabinVoiceRoom([...nicks, 'me', ''], ['n0'], 'me')).toBe(true)
  expect(hasCabinVoiceRoom(nicks, ['late'], 'me')).toBe(false)
  expect([mayAddVoicePeer(8), mayAddVoicePeer(9), mayAddVoicePeer(NaN)]).toEqual([true, false, false])
})

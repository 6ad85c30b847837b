import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { noteXmppAlive } from '@/xmpp/ports'
import { probeXmppAfterResume, startXmppPing, stopXmppPing } from '@/xmpp/session/keepalive'
import { plug } from '@/xmpp/testing/plug'

const request = vi.fn<() => Promise<unknown>>()
const onLoss = vi.fn()
const onRecover = vi.fn()

beforeEach(() => {
  vi.useFakeTimers()
  vi.resetAllMocks()
  request.mockResolvedValue(undefined)
  setXmpp({ iqCaller: { request } } as unknown as XmppClient)
  startXmppPing(onLoss, onRecover)
})
afterEach(() => {
  stopXmppPing()
  setXmpp(null)
  vi.useRealTimers()
})

test.each([
  ['an answer keeps the line', () => Promise.resolve(), 0],
  ['an error reply too: the server spoke', () => Promise.reject(Object.assign(new Error(), { condition: 'x' })), 0],
  ['silence loses it', () => Promise.reject(new Error('timeout')), 1],
])('%s', async (_case, answer, losses) => {
  const alive = vi.fn()
  plug(noteXmppAlive, alive)
  request.mockImplementation(answer)
  await vi.advanceTimersByTimeAsync(25_000)
  expect(request).toHaveBeenCalledOnce()
  expect(onLoss).toHaveBeenCalledTimes(losses)
  expect(alive).toHaveBeenLastCalledWith(losses === 0)
})

test('a second probe within ten seconds trusts the first', async () => {
  probeXmppAfterResume()
  await vi.advanceTimersByTimeAsync(5000)
  probeXmppAfterResume()
  await vi.advanceTimersByTimeAsync(0)
  expect(request).toHaveBeenCalledOnce()
  expect(onRecover).toHaveBeenCalledTimes(2)
})

test('a replaced client is nobody’s loss', async () => {
  request.mockReturnValue(new Promise((_resolve, reject) => setTimeout(() => reject(new Error('timeout')), 15_000)))
  probeXmppAfterResume()
  setXmpp({ iqCaller: { request } } as unknown as XmppClient)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(request).toHaveBeenCalledOnce()
  expect(onLoss).not.toHaveBeenCalled()
})

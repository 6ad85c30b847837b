import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { followConnection, forgetDrop, leftOnDrop } from '@/cabinmedia/voice/connectionLoss'
import { currentStay, newStay, setCurrentStay } from '@/cabinmedia/voice/currentStay'
import { leaveVoice } from '@/cabinmedia/voice/leaveVoice'
import type { VoiceReturn } from '@/calls/voice/voiceOwnership'
import { useSession } from '@/core/session/sessionStore'

beforeEach(() => {
  vi.useFakeTimers()
  useSession.getState().setOnline('anna@kavinta.test/desk')
  forgetDrop()
})
afterEach(async () => {
  await leaveVoice()
  useSession.getState().reset()
  vi.useRealTimers()
})

const MINUTE = 60_000
const loseLine = () => useSession.getState().setReconnecting()

test.each<[asleepMs: number, breaks: 'before' | 'after', answer: VoiceReturn, asked: number, isIn: boolean]>([
  [MINUTE, 'before', 'resumed', 1, true],
  [MINUTE, 'before', 'replaced', 1, false], // the user went on talking on another device
  [6 * MINUTE, 'after', 'resumed', 0, false], // nor does he expect to be heard after a night
])('the device sleeps for %i ms, the line breaks %s that, and its right to speak is %s', async (...row) => {
  const [asleepMs, breaks, answer, asked, isIn] = row
  const resume = vi.fn(() => Promise.resolve(answer))
  const stay = newStay('music-1@groups.kavinta.test', 'anna', { rejoinMuc: () => new Promise(() => {}) }, () => {})
  const ownership = { current: () => false, release() {}, coordinated: true, resume }
  Object.assign(stay, { entered: true, joining: false, ownership })
  setCurrentStay(stay)
  followConnection(stay)

  if (breaks === 'before') loseLine()
  vi.setSystemTime(Date.now() + asleepMs)
  if (breaks === 'after') loseLine()
  await vi.advanceTimersByTimeAsync(breaks === 'before' ? 24_000 : 2000)
  useSession.getState().setOnline('anna@kavinta.test/desk')
  await vi.advanceTimersByTimeAsync(0)
  expect([resume.mock.calls.length, currentStay() === stay, leftOnDrop()]).toEqual([asked, isIn, !isIn])
})

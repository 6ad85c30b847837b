/*
 * Runs scripted calls through `CallStateTones` with a recording player and compares the tones in
 * order. Numbers in a script move the fake clock by that many milliseconds, so repeats are counted
 * without real waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CallDirection, CallSession, CallState } from '@/calls/lifecycle/callSession'
import { CallStateTones } from '@/calls/sound/callStateTones'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * The id and peer stay the same, so the steps of a case count as one call and nothing is reset
 * between them.
 */
const session = (state: CallState, direction: CallDirection, error?: string): CallSession => ({
  id: 'c1',
  peerJid: 'boris@kavinta.test',
  direction,
  media: ['audio'],
  state,
  startedAt: 0,
  error,
})

type Step = [state: CallState, error?: string] | 'connected' | 'silence' | number

// In the first case dialing plays at 0 and 2800 ms, then ringback at 0, 3400 and 6800 ms after
// ringing began; ending with an error gives 'failed'.
test.each<[string, CallDirection, Step[], string[]]>([
  [
    'nobody answers',
    'outgoing',
    [['proposing'], 2800, ['ringing'], 6800, ['ended', 'Не ответили']],
    ['dialing', 'dialing', 'ringback', 'ringback', 'ringback', 'failed'],
  ],
  ['given up before an answer', 'outgoing', [['ringing'], ['ended']], ['ringback', 'ended']],
  [
    'answered here',
    'incoming',
    [['ringing'], 9000, ['connecting'], 2600, 'connected', 9000, ['ended']],
    ['connecting', 'connecting', 'connected', 'ended'],
  ],
  ['declined here', 'incoming', [['ringing'], ['ended']], []],
  [
    'a line that breaks and comes back',
    'incoming',
    [['connecting'], 'connected', ['connecting'], 'connected', ['failed', 'Связь потеряна']],
    ['connecting', 'connected', 'failed'],
  ],
  ['hung up in silence', 'outgoing', [['ringing'], 'silence', ['ended']], ['ringback']],
])('tones: %s', (_case, direction, steps, expected) => {
  const played: string[] = []
  // `push` returns the new length, never zero here, so each tone counts as played.
  const tones = new CallStateTones({ play: (tone) => Boolean(played.push(tone)), stop: () => {} })
  for (const step of steps) {
    if (typeof step === 'number') vi.advanceTimersByTime(step)
    else if (step === 'silence') tones.silence()
    else if (step === 'connected') tones.update(session('active', direction), true)
    else tones.update(session(step[0], direction, step[1]), false)
  }
  expect(played).toEqual(expected)
})

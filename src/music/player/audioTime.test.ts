import { beforeEach, expect, test, vi } from 'vitest'
import { musicNow } from '@/music/clock/musicNow'
import { ctxTimeForLocal, forgetAudioTime } from '@/music/player/audioTime'

beforeEach(() => {
  forgetAudioTime()
  vi.spyOn(performance, 'now').mockReturnValue(5000)
})

test.each([
  ['tells what is heard now', { contextTime: 9.9, performanceTime: 5000 }],
  ['told them a moment ago', { contextTime: 9.88, performanceTime: 4980 }],
  ['takes the delay off both times', { contextTime: 9.9, performanceTime: 4900 }],
  ['tells no times', undefined],
])('one hears what the output plays after its delay: a browser that %s', (_what, timestamp) => {
  const output = { state: 'running', currentTime: 10, outputLatency: 0.1, getOutputTimestamp: () => timestamp }
  expect(ctxTimeForLocal(output as unknown as AudioContext, musicNow())).toBeCloseTo(9.9, 6)
})

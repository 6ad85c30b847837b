import { afterEach, expect, test, vi } from 'vitest'
import { ChirpPlayer } from '@/assistant/robot/chirpPlayer'
import { setToneAudioContext } from '@/calls/sound/toneContext'
import { CallTonePlayer } from '@/calls/sound/tonePlayer'
import { soundContext } from '@/core/notify/soundContext'
import { synthCallTone, synthMessageChime, synthRadioBlip } from '@/core/notify/synthSounds'
import { playShuttleTone } from '@/domvara/voice/tones'

const begun: number[] = []
/** Every node, every parameter, and whatever they answer; as a number it is 1. */
const part: object = new Proxy(function part() {}, {
  get(_target, name) {
    if (name === 'start') return (at: number) => begun.push(at)
    return name === Symbol.toPrimitive ? () => 1 : part
  },
  set: () => true,
  apply: () => part,
  construct: () => part,
})

/** It has worked out the next moments already. */
const engine = { state: 'running', currentTime: 2, baseLatency: 0.0625, sampleRate: 48_000 }

afterEach(() => vi.unstubAllGlobals())

test.each<[string, () => unknown]>([
  ['a message', () => synthMessageChime(1)],
  ['a call', () => synthCallTone(1)],
  ['the radio', () => synthRadioBlip(1)],
  ['a household', () => playShuttleTone('ptt')],
  ['who comes into a cabin', () => new CallTonePlayer({ volume: () => 1 }).play('joined')],
  ['the assistant', () => new ChirpPlayer().play('soft', 1)],
])('%s is heard from its first moment on', async (_what, play) => {
  for (const name of ['GainNode', 'OscillatorNode']) vi.stubGlobal(name, part)
  vi.stubGlobal('AudioContext', function AudioContext() {
    return new Proxy(engine, { get: (target, name) => Reflect.get(target, name) ?? part })
  })
  setToneAudioContext(soundContext()!)
  begun.length = 0
  await play()
  const late = Math.min(...begun) - engine.currentTime
  expect(late).toBeGreaterThanOrEqual(engine.baseLatency)
  expect(late).toBeLessThan(0.1)
})

import { afterEach, expect, test, vi } from 'vitest'
import { ChirpPlayer } from '@/assistant/robot/chirpPlayer'
import { chirpVoices } from '@/assistant/robot/chirpVoices'
import { synthesizeChirp } from '@/assistant/robot/synthesizeChirp'

/** As browsers do, refuses whatever is set while a curve runs. */
class Param {
  value = 0
  curve?: { from: number; length: number }
  private check(time: number): void {
    if (this.curve && time >= this.curve.from && time < this.curve.from + this.curve.length)
      throw new DOMException('within a curve', 'NotSupportedError')
  }
  setValueAtTime = (_value: number, time: number) => this.check(time)
  linearRampToValueAtTime = (_value: number, time: number) => this.check(time)
  exponentialRampToValueAtTime = (_value: number, time: number) => this.check(time)
  setValueCurveAtTime = (_curve: Float32Array, from: number, length: number) => (this.curve = { from, length })
  cancelScheduledValues = () => {}
}

const fakeNode = () => ({
  gain: new Param(),
  frequency: new Param(),
  detune: new Param(),
  Q: new Param(),
  connect: <T>(next: T) => next,
  disconnect: vi.fn(),
  start: () => {},
  stop: () => {},
  onended: null as (() => void) | null,
})

class FakeContext {
  sampleRate = 48_000
  currentTime = 0
  state = 'running'
  nodes: ReturnType<typeof fakeNode>[] = []
  node() {
    const made = fakeNode()
    this.nodes.push(made)
    return made
  }
  createGain = () => this.node()
  createOscillator = () => this.node()
  createBiquadFilter = () => this.node()
  createBufferSource = () => this.node()
  createBuffer = (_channels: number, length: number) => ({ length, copyToChannel: () => {} })
  resume = () => Promise.resolve()
}
const asContext = (context: FakeContext) => context as unknown as AudioContext
afterEach(() => vi.unstubAllGlobals())

test.each([...Object.keys(chirpVoices), 'nobody'])('"%s" sounds whenever it begins, and cleans up', (voice) => {
  for (let start = 0; start < 40; start += 4.37) {
    const context = new FakeContext()
    synthesizeChirp(asContext(context), voice, 0.5, start % 2 > 1 ? 'reply' : 'hello', start)
    context.nodes.findLast(({ onended }) => onended)!.onended!()
    expect(context.nodes.every(({ disconnect }) => disconnect.mock.calls.length === 1)).toBe(true)
  }
})

test('an answer is a short chirp', () => {
  const context = new FakeContext()
  synthesizeChirp(asContext(context), 'cosmic', 1, 'reply', 2)
  const curve = context.nodes.flatMap(({ gain }) => gain.curve ?? [])[0]!
  expect(curve.from).toBeCloseTo(2.095)
  expect(curve.length).toBeCloseTo(0.741)
})

test('of two chirps in a row the second one sounds', async () => {
  const context = new FakeContext()
  context.state = 'suspended'
  context.resume = async () => void (context.state = 'running')
  vi.stubGlobal('AudioContext', function AudioContext() {
    return context
  })
  const player = new ChirpPlayer()
  expect(await Promise.all([player.play('soft', 1), player.play('soft', 1)])).toEqual([false, true])
  expect(await player.play('soft', 0)).toBe(false)
  expect(await player.play('soft', Number.NaN)).toBe(false)
})

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startVoiceCapture } from '@/assistant/voice/capture'
import { useSettings } from '@/core/settings/settingsStore'

class FakeTrack extends EventTarget {
  readyState = 'live'
  stop(): void {
    this.readyState = 'ended'
  }
}
class FakeContext extends EventTarget {
  static last: FakeContext
  state = 'suspended'
  destination = {}
  audioWorklet = { addModule: () => Promise.resolve() }
  source = { connect: <T,>(next: T) => next, disconnect: vi.fn() }
  constructor() {
    super()
    FakeContext.last = this
  }
  resume = async () => this.change('running')
  close = async () => this.change('closed')
  change(state: string): void {
    this.state = state
    this.dispatchEvent(new Event('statechange'))
  }
  createMediaStreamSource = () => this.source
}
class FakeNode extends EventTarget {
  static last: FakeNode
  port = { postMessage: vi.fn(), close: vi.fn(), onmessage: null as ((event: { data: unknown }) => void) | null }
  connect = <T,>(next: T) => next
  disconnect = vi.fn()
  constructor() {
    super()
    FakeNode.last = this
  }
}

let track: FakeTrack
const getUserMedia = vi.fn<(constraints: MediaStreamConstraints) => Promise<unknown>>()
const stream = () => ({ getTracks: () => [track], getAudioTracks: () => [track] })
const frames: number[] = []
const onEnd = vi.fn()
const start = (signal = new AbortController().signal) =>
  startVoiceCapture(signal, (samples) => frames.push(samples[0]!), onEnd)

beforeEach(() => {
  track = new FakeTrack()
  frames.length = 0
  onEnd.mockClear()
  getUserMedia.mockReset().mockImplementation(() => Promise.resolve(stream()))
  vi.stubGlobal('AudioContext', FakeContext)
  vi.stubGlobal('AudioWorkletNode', FakeNode)
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } })
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('gives frames until it is stopped, and answers each', async () => {
  const stop = await start()
  const { port } = FakeNode.last
  const hear = port.onmessage!
  hear({ data: new Float32Array(3200).fill(1) })
  hear({ data: new Float32Array(7) })
  expect([frames, port.postMessage.mock.calls]).toEqual([[1], [['received']]])
  stop()
  stop()
  expect([track.readyState, FakeContext.last.state]).toEqual(['ended', 'closed'])
  expect(onEnd).not.toHaveBeenCalled()
})

test.each<[string, () => unknown]>([
  ['it is unplugged', () => track.dispatchEvent(new Event('ended'))],
  ['the system takes the sound', () => FakeContext.last.change('suspended')],
  ['the processor fails', () => FakeNode.last.dispatchEvent(new Event('processorerror'))],
])('tells once when %s', async (_what, happen) => {
  await start()
  happen()
  happen()
  expect(onEnd).toHaveBeenCalledOnce()
  expect(track.readyState).toBe('ended')
})

test('a microphone that is granted too late is closed at once', async () => {
  let grant!: (stream: unknown) => void
  getUserMedia.mockImplementation(() => new Promise((resolve) => (grant = resolve)))
  const session = new AbortController()
  const starting = start(session.signal)
  session.abort(new Error('over'))
  await expect(starting).rejects.toThrow('over')
  grant(stream())
  await vi.waitFor(() => expect(track.readyState).toBe('ended'))
})

test('sound that never starts closes the microphone', async () => {
  vi.useFakeTimers()
  const starting = start()
  FakeContext.last.audioWorklet.addModule = () => new Promise(() => {})
  const refused = expect(starting).rejects.toMatchObject({ name: 'NotReadableError' })
  await vi.advanceTimersByTimeAsync(8000)
  await refused
  expect(track.readyState).toBe('ended')
})

test('listens to the microphone that the user chose', async () => {
  const askedFor = () => (getUserMedia.mock.lastCall![0].audio as MediaTrackConstraints).deviceId
  await start()
  expect(askedFor()).toBeUndefined()
  useSettings.getState().patch({ audioInputId: 'headset' })
  await start()
  expect(askedFor()).toEqual({ ideal: 'headset' })
  useSettings.getState().patch({ audioInputId: 'default' })
})

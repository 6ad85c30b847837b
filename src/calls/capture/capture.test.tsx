import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { avcCodecFromSps } from '@/calls/capture/avcCodec'
import { desktopCaptureHeld, holdDesktopCapture } from '@/calls/capture/captureHold'
import { startDisplayCapture } from '@/calls/capture/displayCapture'
import { DisplayPcmQueue } from '@/calls/capture/DisplayPcmQueue'
import { MAX_FRAMES, START_FRAMES, StereoQueue } from '@/calls/capture/stereoQueue'

class Track extends EventTarget {
  readyState = 'live'
  readonly kind = 'video'
  stop(): void {
    this.readyState = 'ended'
  }
}
const streamOf = (track: Track) => ({
  getTracks: () => [track],
  getVideoTracks: () => [track],
  getAudioTracks: () => [],
})

const prepare = vi.fn<() => Promise<boolean>>()
const ask = vi.fn<(request: unknown) => Promise<unknown>>()
const options = { sourceId: 'screen:1', audio: false, frameRate: 30, surface: 'monitor' as const }

beforeEach(() => {
  vi.useFakeTimers()
  prepare.mockResolvedValue(true)
  vi.stubGlobal('tremzorchat', { platform: 'win32', prepareDisplayCapture: prepare })
  Object.defineProperty(navigator, 'mediaDevices', { value: { getDisplayMedia: ask }, configurable: true })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a screen that was handed over goes on when another one is asked for', async () => {
  const track = new Track()
  ask.mockResolvedValue(streamOf(track))
  let current = true
  await startDisplayCapture(options, () => current)
  expect(ask.mock.lastCall?.[0]).toEqual({ video: { frameRate: { ideal: 30, max: 30 } }, audio: false })
  current = false
  await vi.advanceTimersByTimeAsync(1000)
  expect(track.readyState).toBe('live')
  expect(desktopCaptureHeld()).toBe(true)
  track.stop()
  await vi.advanceTimersByTimeAsync(500)
  expect(desktopCaptureHeld()).toBe(false)
})

test.each([
  ['leaves out', true, 1],
  ['may leave in', false, 0],
])('a browser that %s what others say shows the screen', async (_, restrictOwnAudio, sounds) => {
  const track = (settings: object) => Object.assign(new Track(), { getSettings: () => settings })
  const heard = [track({ restrictOwnAudio })]
  const picture = track({ displaySurface: 'monitor' })
  const stream = { ...streamOf(picture), getAudioTracks: () => [...heard], removeTrack: () => heard.pop() }
  ask.mockResolvedValue(stream)
  const request = { audio: true, frameRate: 30, requireOwnAudioRestriction: true }
  expect(await startDisplayCapture(request)).toBe(stream)
  expect(picture.readyState).toBe('live')
  expect(heard).toHaveLength(sounds)
  picture.stop()
  await vi.advanceTimersByTimeAsync(500)
})

test('whoever gave up while the system asked gets nothing, and nothing stays open', async () => {
  const track = new Track()
  let answer = (_stream: unknown) => {}
  ask.mockReturnValue(new Promise((resolve) => (answer = resolve)))
  let current = true
  const capture = startDisplayCapture(options, () => current)
  const failed = expect(capture).rejects.toMatchObject({ code: 'DISPLAY_CAPTURE_FAILED' })
  await vi.advanceTimersByTimeAsync(10)
  current = false
  answer(streamOf(track))
  await failed
  expect(track.readyState).toBe('ended')
  expect(desktopCaptureHeld()).toBe(false)
})

test('a shell that never answers holds up no capture, and gets its token back when it does', async () => {
  let answer = (_token: string) => {}
  const release = vi.fn<(token: unknown) => void>()
  const hold = () => new Promise((resolve) => (answer = resolve))
  vi.stubGlobal('tremzorchat', { treDesktopHoldCapture: hold, treDesktopReleaseCapture: release })
  const held = holdDesktopCapture()
  await vi.advanceTimersByTimeAsync(5000)
  expect(await held.ready).toBe(null)
  held.finish(null)
  answer('late')
  await vi.advanceTimersByTimeAsync(0)
  expect(release).toHaveBeenCalledExactlyOnceWith('late')
})

test('a source that the shell no longer has is refused before the system asks', async () => {
  prepare.mockResolvedValue(false)
  ask.mockClear()
  await expect(startDisplayCapture(options)).rejects.toMatchObject({ code: 'DISPLAY_SOURCE_GONE' })
  expect(ask).not.toHaveBeenCalled()
})

const pcm = (frames: number, sample = 16384) => new Int16Array(frames * 2).fill(sample).buffer
const mixed = (queue: StereoQueue, frames = 128) => {
  const [left, right] = [new Float32Array(frames), new Float32Array(frames)]
  queue.mix(left, right)
  return left[0]
}

test('shell sound waits for 40 ms, holds 150 ms, and gathers anew after it ran dry', () => {
  const queue = new StereoQueue()
  queue.push(pcm(START_FRAMES - 1))
  expect(mixed(queue)).toBe(0)
  queue.push(pcm(1))
  expect(mixed(queue)).toBe(0.5)
  queue.push(pcm(MAX_FRAMES * 2, 8192))
  expect(mixed(queue, MAX_FRAMES)).toBe(0.25)
  expect(mixed(queue)).toBe(0)
  queue.push(pcm(480))
  expect(mixed(queue)).toBe(0)
})

test("a phone's sound is played in order, then silence; the oldest goes first", () => {
  const queue = new DisplayPcmQueue()
  queue.push(new Uint8Array([...new Uint8Array(pcm(1)), 7]))
  const [left, right] = [new Float32Array(2), new Float32Array(2)]
  queue.pull(left, right)
  expect([...left, ...right]).toEqual([0.5, 0, 0.5, 0])
  queue.push(new Uint8Array(pcm(7000)))
  queue.push(new Uint8Array(pcm(7000, 8192)))
  queue.pull(left, right)
  expect(left[0]).toBe(0.25)
})

test('the codec is read from the first set of sequence parameters', () => {
  expect(avcCodecFromSps(new Uint8Array([9, 0, 0, 1, 9, 16, 0, 0, 1, 103, 66, 192, 31]))).toBe('avc1.42c01f')
  expect(avcCodecFromSps(new Uint8Array([0, 0, 1, 103, 66]))).toBeUndefined()
})

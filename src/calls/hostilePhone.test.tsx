import fc from 'fast-check'
import { afterEach, expect, test, vi } from 'vitest'
import { startAndroidScreenCapture } from '@/calls/capture/androidScreen'
import { parseNativeRouteState } from '@/calls/sound/nativeCallAudio'
import { tries } from '@/core/testing/tries'

const ROUTES = ['bt', 'wired', 'earpiece', 'speaker']

test('a phone leads the sound to known places only, whatever it answers', () => {
  const word = fc.oneof(fc.constantFrom(...ROUTES, 'ear', '__proto__'), fc.anything())
  const answer = fc.record(
    { current: word, available: fc.oneof(fc.array(word), fc.anything()), active: fc.anything(), user: word },
    { requiredKeys: [] },
  )
  fc.assert(
    fc.property(fc.oneof(answer, fc.anything()), (value) => {
      const state = parseNativeRouteState(value)
      if (!state) return
      const { current, available, user = current } = state
      expect(ROUTES).toEqual(expect.arrayContaining([current, user, ...available]))
    }),
    tries(300),
  )
})

class Decoder {
  state = 'unconfigured'
  readonly decodeQueueSize = 0
  configure(): void {
    this.state = 'configured'
  }
  decode(): void {}
  close(): void {
    this.state = 'closed'
  }
}
class Chunk {
  constructor({ timestamp }: { timestamp: number }) {
    if (!Number.isSafeInteger(timestamp)) throw new TypeError('no time')
  }
}
const canvas = HTMLCanvasElement.prototype
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('a phone whose screen comes in damaged pieces ends the capture with a sentence', async () => {
  const track = { stop: vi.fn() }
  vi.spyOn(canvas, 'getContext').mockReturnValue({} as never)
  Object.assign(canvas, { captureStream: () => ({ getTracks: () => [track], getVideoTracks: () => [track] }) })
  vi.stubGlobal('VideoDecoder', Decoder)
  vi.stubGlobal('EncodedVideoChunk', Chunk)

  const parameters = btoa(String.fromCharCode(0, 0, 1, 103, 66, 192, 31))
  const damaged = fc.record(
    {
      video: fc.oneof(fc.constant(parameters), fc.string(), fc.anything()),
      timestamp: fc.oneof(fc.integer(), fc.double(), fc.anything()),
      key: fc.oneof(fc.boolean(), fc.anything()),
      pcm: fc.anything(),
    },
    { requiredKeys: [] },
  )
  await fc.assert(
    fc.asyncProperty(fc.array(fc.oneof(damaged, fc.anything()), { maxLength: 5 }), async (pieces) => {
      const left = [...pieces, { ended: true }]
      const plugin = {
        start: () => Promise.resolve({ ok: true }),
        addListener: () => Promise.resolve({}),
        read: () => Promise.resolve(left.shift()),
        stop: vi.fn(() => Promise.resolve()),
      }
      vi.stubGlobal('tremzorNative', { platform: 'android', plugins: { ScreenCapture: plugin } })
      await expect(startAndroidScreenCapture({ audio: false, frameRate: 30 }, () => true)).rejects.toMatchObject({
        message: expect.stringMatching(/^(Показ экрана отменён|Не удалось запустить показ экрана на Android)$/),
      })
      expect(plugin.stop).toHaveBeenCalledOnce()
    }),
    tries(100),
  )
  expect(track.stop).toHaveBeenCalled()
})

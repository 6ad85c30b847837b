import type { DisplayCaptureOptions } from '@/core/ports'

export const SHARED_AUDIO_BITRATE = 128_000

type ScreenResolution = '720p' | '1080p' | 'source'

/** What the user chose in the picker. */
export interface ScreenShareOptions extends Partial<Omit<DisplayCaptureOptions, 'height'>> {
  resolution?: ScreenResolution
}

export interface ScreenWish {
  resolution: ScreenResolution
  frameRate: number
  hint: 'detail' | 'motion'
}

const clampRate = (rate = 30) => Math.max(1, Math.min(60, Math.round(rate)))

export const normalizeScreenShareOptions = (options: ScreenShareOptions): ScreenWish => ({
  resolution: options.resolution === '720p' || options.resolution === 'source' ? options.resolution : '1080p',
  frameRate: clampRate(options.frameRate),
  hint: options.contentHint === 'detail' ? 'detail' : 'motion',
})

interface ScreenQuality {
  width: number
  height: number
  frameRate: number
  maxBitrate: number
  audioBitrate: number
}

/** Every viewer's picture is encoded for him alone, and all of them share the bandwidth. */
export function screenShareQuality(
  viewers = 1,
  resolution: ScreenResolution = '1080p',
  frameRate?: number,
): ScreenQuality {
  const count = Math.max(1, Math.round(viewers))
  const rate = clampRate(frameRate)
  const full = count <= 2 && resolution !== '720p'
  const size = full ? { width: 1920, height: 1080 } : { width: 1280, height: 720 }
  const crowded = count >= 5
  const bitrate = crowded ? 900_000 : full ? 4_000_000 : 1_700_000
  return {
    ...size,
    frameRate: Math.min(rate, crowded ? 15 : 30),
    maxBitrate: !crowded && rate <= 15 ? Math.min(bitrate, 1_200_000) : bitrate,
    audioBitrate: SHARED_AUDIO_BITRATE,
  }
}

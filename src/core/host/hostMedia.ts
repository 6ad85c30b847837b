import { errorText } from '@/core/errorText'
import { attempt, failResult, type FailureReason, type HostResult } from '@/core/host/hostResult'
import { type DisplaySource, platformBridge } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import {
  androidDisplaySources,
  androidScreenCaptureAvailable,
  type DisplayCaptureOptions,
  displayCaptureSupported,
  startDisplayCapture,
  stopStreamTracks,
} from '@/core/ports'

export interface MediaCapture {
  kind: 'microphone' | 'camera' | 'screen'
  stream: MediaStream
  stop(): void
}

interface MicrophoneOptions {
  echoCancellation?: boolean
  noiseSuppression?: boolean
  autoGainControl?: boolean
  deviceId?: string
}

interface CameraOptions {
  deviceId?: string
  facingMode?: 'user' | 'environment'
}

function stopTracks(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop()
}

const mediaCapture = (
  kind: MediaCapture['kind'],
  stream: MediaStream,
  stop: (stream: MediaStream) => void = stopTracks,
): MediaCapture => ({ kind, stream, stop: () => stop(stream) })

const REASONS: Record<string, FailureReason> = {
  NotAllowedError: 'permission-denied',
  SecurityError: 'permission-denied',
  NotFoundError: 'unsupported',
  NotSupportedError: 'unsupported',
}

function mediaAccessFailure(error: unknown): HostResult<never> {
  const name = error instanceof Error ? error.name : ''
  return failResult(Object.hasOwn(REASONS, name) ? REASONS[name]! : 'failed', errorText(error))
}

const exactDevice = (deviceId?: string) => (deviceId ? { deviceId: { exact: deviceId } } : {})

function openDevice(
  kind: MediaCapture['kind'],
  constraints: MediaStreamConstraints,
): Promise<HostResult<MediaCapture>> {
  const devices = navigator.mediaDevices as MediaDevices | undefined // missing on an insecure page
  if (!devices) return Promise.resolve(failResult('unsupported'))
  return attempt(async () => mediaCapture(kind, await devices.getUserMedia(constraints)), mediaAccessFailure)
}

function screenConstraints(frameRate: number, height?: number): MediaTrackConstraints {
  const both = (value: number) => ({ ideal: value, max: value })
  const size = height ? { width: both(height === 720 ? 1280 : 1920), height: both(height) } : {}
  return { frameRate: both(frameRate), ...size }
}

async function captureScreen(options: Partial<DisplayCaptureOptions>): Promise<MediaCapture> {
  const wanted = options.frameRate
  const frameRate = Number.isFinite(wanted) ? Math.min(60, Math.max(1, Math.round(wanted!))) : 30
  const audio = options.audio === true
  const stream = await startDisplayCapture({ ...options, audio, frameRate })
  if (!audio)
    for (const track of stream.getAudioTracks()) {
      track.stop()
      stream.removeTrack(track)
    }
  const video = stream.getVideoTracks()[0]
  if (video) {
    if (options.contentHint) video.contentHint = options.contentHint
    await video.applyConstraints(screenConstraints(frameRate, options.height)).catch(() => {}) // they are wishes
  }
  return mediaCapture('screen', stream, stopStreamTracks)
}

/** Who can list the screens and windows to choose from; elsewhere the system asks the user itself. */
function sourceLister(): (() => Promise<unknown>) | undefined {
  const platform = detectPlatform()
  if (platform === 'android' && androidScreenCaptureAvailable()) return androidDisplaySources
  const bridge = platformBridge()
  if (platform === 'desktop' && bridge?.listDisplaySources) return () => bridge.listDisplaySources!()
  return undefined
}

function isDisplaySource(value: unknown): value is DisplaySource {
  const { id, name } = (value ?? {}) as Partial<DisplaySource>
  return typeof id === 'string' && typeof name === 'string'
}

/** Microphone, camera and screen for the screen modules. */
export const hostMedia = {
  microphone: ({ echoCancellation, noiseSuppression, autoGainControl, deviceId }: MicrophoneOptions = {}) =>
    openDevice('microphone', {
      audio: {
        echoCancellation: echoCancellation !== false,
        noiseSuppression: noiseSuppression !== false,
        autoGainControl: autoGainControl !== false,
        ...exactDevice(deviceId),
      },
      video: false,
    }),

  camera: ({ deviceId, facingMode }: CameraOptions = {}) =>
    openDevice('camera', {
      audio: false,
      video: {
        width: { ideal: 1280 },
        height: { ideal: 720 },
        ...exactDevice(deviceId),
        ...(facingMode && { facingMode: { ideal: facingMode } }),
      },
    }),

  screen(options: Partial<DisplayCaptureOptions> = {}): Promise<HostResult<MediaCapture>> {
    if (!displayCaptureSupported())
      return Promise.resolve(failResult('unsupported', 'На этом устройстве показ экрана недоступен'))
    return attempt(() => captureScreen(options), mediaAccessFailure)
  },

  displaySources(): Promise<HostResult<DisplaySource[]>> {
    const list = sourceLister()
    if (!list) return Promise.resolve(failResult('unsupported', 'Окно выбора показывает система'))
    return attempt(async () => {
      const sources = await list()
      if (!Array.isArray(sources)) throw new TypeError('no list of screens')
      return sources.filter(isDisplaySource)
    })
  },
}

import { detectPlatform } from '@/core/platform/detect'
import { isNativeAndroid, nativePlugin } from '@/core/platform/nativeRuntime'

/* What this device can show of itself. Small: the first load asks too. */

export const hasDisplayMediaApi = (): boolean =>
  typeof navigator !== 'undefined' &&
  typeof (navigator.mediaDevices as Partial<MediaDevices> | undefined)?.getDisplayMedia === 'function'

const hasAudioEngine = () => typeof AudioContext === 'function'

/** The phone's frames are decoded here and drawn on a canvas. */
export const androidScreenCaptureAvailable = (): boolean =>
  isNativeAndroid() &&
  nativePlugin('ScreenCapture') !== undefined &&
  typeof VideoDecoder === 'function' &&
  typeof EncodedVideoChunk === 'function' &&
  typeof HTMLCanvasElement.prototype.captureStream === 'function'

export const androidCaptureAudioAvailable = (): boolean => androidScreenCaptureAvailable() && hasAudioEngine()

export const displayCaptureSupported = (): boolean =>
  detectPlatform() === 'android' ? androidScreenCaptureAvailable() : hasDisplayMediaApi()

/** Whether the device's sound can be had without what this program plays. */
export function displayAudioRestrictable(): boolean {
  const platform = detectPlatform()
  if (platform === 'android') return androidCaptureAudioAvailable()
  if (platform === 'desktop') return true
  try {
    const known = navigator.mediaDevices.getSupportedConstraints() as { restrictOwnAudio?: boolean }
    return known.restrictOwnAudio === true
  } catch {
    return true
  }
}

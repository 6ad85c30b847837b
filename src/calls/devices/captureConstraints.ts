import { isAndroidPage, isPhoneLikePage, resolveMediaDevices } from '@/calls/devices/mediaDevices'
import { useSettings } from '@/core/settings/settingsStore'

export const CAMERA_SIZE = { width: { ideal: 1280 }, height: { ideal: 720 } } as const

/** What a capture is opened with; each part says something, and nothing is asked in passing. */
export interface CaptureConstraints extends MediaStreamConstraints {
  audio: MediaTrackConstraints
  video: MediaTrackConstraints | false
}

const noiseSuppressionEnabled = (): boolean => useSettings.getState().noiseSuppression !== 'off'

/** Android leads the sound itself; there a device of the list would be the wrong one. */
const voice = (deviceId?: string): MediaTrackConstraints => ({
  echoCancellation: true,
  noiseSuppression: noiseSuppressionEnabled(),
  autoGainControl: true,
  ...(deviceId && { deviceId: { ideal: deviceId } }),
})

export async function callMediaConstraints(video: boolean): Promise<CaptureConstraints> {
  const rearCamera = { ...CAMERA_SIZE, facingMode: 'environment' }
  if (isAndroidPage()) return { audio: voice(), video: video && rearCamera }
  const { audioInputId, videoInputId } = await resolveMediaDevices()
  const chosenCamera = useSettings.getState().videoInputId || 'default'
  const camera =
    isPhoneLikePage() && chosenCamera === 'default' ? rearCamera : { ...CAMERA_SIZE, deviceId: { ideal: videoInputId } }
  return { audio: voice(audioInputId), video: video && camera }
}

/** Whoever records a voice message isn't asked for the camera: the list is read only to find a chosen microphone. */
export async function microphoneConstraints(): Promise<CaptureConstraints> {
  const isChosen = (useSettings.getState().audioInputId || 'default') !== 'default'
  return isChosen || isAndroidPage() ? callMediaConstraints(false) : { audio: voice('default'), video: false }
}

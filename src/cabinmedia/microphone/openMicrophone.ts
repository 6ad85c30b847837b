import { cabinMicPreferences } from '@/cabinmedia/microphone/cabinMicPreferences'
import { callMediaConstraints, type CaptureConstraints } from '@/calls/devices/captureConstraints'
import { microphoneErrorText } from '@/media/recorder/microphoneErrorText'
import { isAndroidPage } from '@/calls/devices/mediaDevices'
import { primeCallPermissions } from '@/calls/sound/nativeCallAudio'
import { isCabinRoom } from '@/core/jid'
import { useSettings } from '@/core/settings/settingsStore'

/** In cabins the user decides about the processing, elsewhere the call does. */
export async function microphoneConstraints(room: string, deviceId?: string): Promise<CaptureConstraints> {
  if (!isCabinRoom(room)) return callMediaConstraints(false)
  const settings = useSettings.getState()
  const { autoGainControl, echoCancellation, noiseSuppression } = cabinMicPreferences(settings)
  const device = isAndroidPage() ? 'default' : (deviceId ?? settings.audioInputId)
  const chosen = device && device !== 'default' && { deviceId: { exact: device } }
  return { audio: { autoGainControl, echoCancellation, noiseSuppression, ...chosen }, video: false }
}

async function openDevice(room: string, deviceId?: string): Promise<MediaStream> {
  const { audio, video } = await microphoneConstraints(room, deviceId)
  try {
    return await navigator.mediaDevices.getUserMedia({ audio, video })
  } catch (error) {
    // A headset that isn't plugged in today must not keep its owner out.
    const isAbsent = error instanceof Error && error.name === 'OverconstrainedError'
    if (!isAbsent || deviceId !== undefined) throw error
    return navigator.mediaDevices.getUserMedia({ audio: { ...audio, deviceId: undefined }, video })
  }
}

/** A microphone for a room, still switched off. Rejects with a text for the user. */
export async function captureMicrophone(room: string, deviceId?: string): Promise<MediaStream> {
  if (!(await primeCallPermissions(false))) throw new DOMException('Нет доступа к микрофону', 'NotAllowedError')
  let stream: MediaStream
  try {
    stream = await openDevice(room, deviceId)
  } catch (error) {
    throw new Error(microphoneErrorText(error), { cause: error })
  }
  for (const track of stream.getAudioTracks()) track.enabled = false
  if (stream.getAudioTracks().length === 0) throw new Error('Микрофон не передал аудиодорожку')
  return stream
}

import { callMediaConstraints } from '@/calls/devices/captureConstraints'
import { microphoneErrorText } from '@/media/recorder/microphoneErrorText'
import { primeCallPermissions } from '@/calls/sound/nativeCallAudio'
import { log } from '@/core/log/logger'

async function capture(video: boolean): Promise<MediaStream> {
  const constraints = await callMediaConstraints(video)
  log.info('webrtc', 'getUserMedia', constraints)
  return navigator.mediaDevices.getUserMedia(constraints)
}

/** The microphone, and the camera with `video` if it opens. Rejects with a text for the user. */
export async function openCallMedia(video: boolean): Promise<MediaStream> {
  if (!(await primeCallPermissions(video)))
    throw new Error(
      video
        ? 'Нет доступа к микрофону или камере. Разрешения -> Tremzor'
        : 'Нет доступа к микрофону. Разрешения -> Tremzor -> Микрофон',
    )
  try {
    if (video) {
      try {
        return await capture(true)
      } catch (error) {
        log.warn('webrtc', 'camera failed - fallback audio-only', error)
      }
    }
    return await capture(false)
  } catch (error) {
    log.warn('webrtc', 'microphone failed', error)
    throw new Error(microphoneErrorText(error), { cause: error })
  }
}

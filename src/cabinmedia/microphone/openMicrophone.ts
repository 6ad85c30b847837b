import { callMediaConstraints, microphoneErrorText } from '@/calls/devices/captureConstraints'
import { primeCallPermissions } from '@/calls/sound/nativeCallAudio'

/** A microphone for a room, still switched off. Rejects with a text for the user. */
export async function captureMicrophone(_room: string): Promise<MediaStream> {
  if (!(await primeCallPermissions(false))) throw new Error('Нет доступа к микрофону')
  const constraints = await callMediaConstraints(false)
  let stream: MediaStream
  try {
    stream = await navigator.mediaDevices.getUserMedia(constraints)
  } catch (error) {
    throw new Error(microphoneErrorText(error), { cause: error })
  }
  for (const track of stream.getAudioTracks()) track.enabled = false
  return stream
}

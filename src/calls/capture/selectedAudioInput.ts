import { soundFailure } from '@/calls/capture/captureErrors'

/** An input that the user can mean: the system's aliases change under his hand. */
export const isSelectableAudioInputId = (id: unknown): id is string =>
  typeof id === 'string' && id.length > 0 && id.length <= 256 && id !== 'default' && id !== 'communications'

/** The sound of a cable or line, as it is. */
export async function openSelectedAudioInput(deviceId: string, isCurrent: () => boolean): Promise<MediaStreamTrack> {
  let stream: MediaStream | undefined
  try {
    stream = await navigator.mediaDevices.getUserMedia({
      audio: {
        deviceId: { exact: deviceId },
        echoCancellation: false,
        autoGainControl: false,
        noiseSuppression: false,
        channelCount: { ideal: 2 },
      },
      video: false,
    })
  } catch {
    // Said below.
  }
  const [track, ...others] = stream?.getTracks() ?? []
  if (track?.kind === 'audio' && !others.length && track.readyState === 'live' && isCurrent()) return track
  for (const opened of stream?.getTracks() ?? []) opened.stop()
  throw soundFailure('Не удалось открыть выбранный аудиовход. Проверьте подключение и доступ к нему в Windows.')
}

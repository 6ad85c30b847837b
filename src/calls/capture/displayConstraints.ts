import { DisplayCaptureError, soundFailure } from '@/calls/capture/captureErrors'
import { liveTracks } from '@/calls/capture/captureTracks'
import type { DisplayCaptureOptions } from '@/core/ports'

/** What newer browsers take beside the standard's first edition. */
interface DisplayRequest extends DisplayMediaStreamOptions {
  audio: false | (MediaTrackConstraints & { restrictOwnAudio: boolean; suppressLocalAudioPlayback: boolean })
  selfBrowserSurface?: 'exclude'
  systemAudio?: 'include'
  windowAudio?: 'exclude' | 'window'
  surfaceSwitching?: 'exclude'
}

const both = (value: number) => ({ ideal: value, max: value })

export function displayMediaConstraints(options: DisplayCaptureOptions): DisplayRequest {
  const { frameRate, height, surface, audio, requireOwnAudioRestriction } = options
  const video = {
    frameRate: both(frameRate || 30),
    ...(height && { height: both(height) }),
    ...(surface && { displaySurface: surface }),
  }
  if (!audio) return { video, audio: false }
  return {
    video,
    audio: {
      echoCancellation: false,
      noiseSuppression: false,
      autoGainControl: false,
      restrictOwnAudio: true,
      suppressLocalAudioPlayback: false,
    },
    selfBrowserSurface: 'exclude',
    systemAudio: 'include',
    windowAudio: requireOwnAudioRestriction ? 'exclude' : 'window',
    ...(requireOwnAudioRestriction && { surfaceSwitching: 'exclude' }),
  }
}

/** Refuses a stream whose sound is missing or, with `requireRestriction`, may hold this program's own. */
export function checkDisplayAudio(stream: MediaStream, requireRestriction: boolean): void {
  if (requireRestriction) {
    const surface = liveTracks(stream.getVideoTracks())[0]?.getSettings().displaySurface
    if (surface !== 'monitor' && surface !== 'browser')
      throw soundFailure(
        'Для показа со звуком выберите весь экран или отдельную вкладку. Окно можно показать без звука.',
      )
  }
  const sounds = liveTracks(stream.getAudioTracks())
  if (!sounds.length)
    throw new DisplayCaptureError(
      'DISPLAY_AUDIO_MISSING',
      requireRestriction
        ? 'Источник не передал звук. Включите его в системном окне выбора или запустите показ без звука.'
        : 'Источник не передал звук. В браузере выберите вкладку и включите «Передавать звук» в системном окне выбора.',
    )
  const isRestricted = (track: MediaStreamTrack) =>
    (track.getSettings() as { restrictOwnAudio?: boolean }).restrictOwnAudio === true
  if (requireRestriction && !sounds.every(isRestricted))
    throw soundFailure(
      'Браузер не подтвердил исключение звука Tremzor. Запустите показ без звука или используйте приложение Windows.',
    )
}

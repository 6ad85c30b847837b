import { DisplayCaptureError } from '@/calls/capture/captureErrors'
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

/** Refuses a stream whose sound is missing. */
export function checkDisplayAudio(stream: MediaStream): void {
  if (liveTracks(stream.getAudioTracks()).length > 0) return
  throw new DisplayCaptureError(
    'DISPLAY_AUDIO_MISSING',
    'Источник не передал звук. В браузере выберите вкладку и включите «Передавать звук» в системном окне выбора.',
  )
}

/** Whether the browser left out what this program plays: the others would hear themselves. */
export function isWithoutOwnSound(stream: MediaStream): boolean {
  const { displaySurface = '' } = liveTracks(stream.getVideoTracks())[0]?.getSettings() ?? {}
  const isRestricted = (track: MediaStreamTrack) =>
    (track.getSettings() as { restrictOwnAudio?: boolean }).restrictOwnAudio === true
  return ['monitor', 'browser'].includes(displaySurface) && liveTracks(stream.getAudioTracks()).every(isRestricted)
}

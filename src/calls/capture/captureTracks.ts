import { DisplayCaptureError } from '@/calls/capture/captureErrors'

/** What the Android app runs behind a track: stopping one ends picture and sound. */
export const androidCaptureStops = new WeakMap<MediaStreamTrack, () => void>()
/** What the desktop shell runs behind a track of sound. */
export const shellSoundStops = new WeakMap<MediaStreamTrack, () => void>()

/** Stops a track of a display capture, and with it whatever the shell runs behind it. */
export function stopCaptureTrack(track: MediaStreamTrack | null | undefined): void {
  if (!track) return
  const stopAndroid = androidCaptureStops.get(track)
  if (stopAndroid) return stopAndroid()
  shellSoundStops.get(track)?.()
  shellSoundStops.delete(track)
  if (track.readyState !== 'ended') track.stop()
}

export const stopStreamTracks = (stream: MediaStream | null | undefined): void =>
  stream?.getTracks().forEach(stopCaptureTrack)

const isLive = ({ readyState }: MediaStreamTrack) => readyState === 'live'

export const hasLiveVideo = (stream: MediaStream | null | undefined): boolean =>
  stream?.getVideoTracks().some(isLive) ?? false

export function requireLiveVideo(stream: MediaStream): void {
  if (!hasLiveVideo(stream)) throw new DisplayCaptureError('DISPLAY_SOURCE_GONE', 'Источник не передал изображение')
}

export const liveTracks = (tracks: MediaStreamTrack[]): MediaStreamTrack[] => tracks.filter(isLive)

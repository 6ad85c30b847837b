/** Stops a track of a display capture, and with it whatever the shell runs behind it. */
export function stopCaptureTrack(track: MediaStreamTrack | null | undefined): void {
  track?.stop()
}

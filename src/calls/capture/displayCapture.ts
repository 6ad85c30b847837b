import type { DisplayCaptureOptions } from '@/core/ports'

/** The one way to a screen's picture and sound. `isCurrent`: whether anybody still waits for them. */
export function startDisplayCapture(
  options: DisplayCaptureOptions,
  _isCurrent: () => boolean = () => true,
): Promise<MediaStream> {
  return navigator.mediaDevices.getDisplayMedia({ video: { frameRate: options.frameRate }, audio: options.audio })
}

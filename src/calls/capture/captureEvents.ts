import type { DisplayCaptureCode } from '@/calls/capture/captureErrors'

export type DisplayCaptureEvent =
  | 'DISPLAY_CAPTURE_REQUESTED'
  | 'DISPLAY_NATIVE_AUDIO_REQUESTED'
  | 'DISPLAY_NATIVE_AUDIO_STARTED'
  | 'DISPLAY_AUDIO_SYSTEM_FALLBACK'
  | 'DISPLAY_CAPTURE_STARTED'
  | DisplayCaptureCode

const listeners = new Set<(event: DisplayCaptureEvent) => void>()

/** How the captures of this program go, for reports. */
export function onDisplayCaptureEvent(listener: (event: DisplayCaptureEvent) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function tellCaptureEvent(event: DisplayCaptureEvent): void {
  for (const listener of listeners)
    try {
      listener(event)
    } catch {
      // A report that fails must not end a capture.
    }
}

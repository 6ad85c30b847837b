import type { DisplayCaptureCode } from '@/calls/capture/captureErrors'
import { signal } from '@/core/signal'

type DisplayCaptureEvent =
  | 'DISPLAY_CAPTURE_REQUESTED'
  | 'DISPLAY_NATIVE_AUDIO_REQUESTED'
  | 'DISPLAY_NATIVE_AUDIO_STARTED'
  | 'DISPLAY_AUDIO_SYSTEM_FALLBACK'
  | 'DISPLAY_CAPTURE_STARTED'
  | DisplayCaptureCode

const listeners = signal<[event: DisplayCaptureEvent]>()

/** How the captures of this program go, for reports. */
export const onDisplayCaptureEvent = listeners.subscribe

export function tellCaptureEvent(event: DisplayCaptureEvent): void {
  listeners.tell(event)
}

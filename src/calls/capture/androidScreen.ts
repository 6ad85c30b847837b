import { DisplayCaptureError } from '@/calls/capture/captureErrors'
import type { DisplayCaptureOptions } from '@/core/ports'

export function startAndroidScreenCapture(
  _options: DisplayCaptureOptions,
  _isCurrent: () => boolean,
): Promise<MediaStream> {
  return Promise.reject(
    new DisplayCaptureError('DISPLAY_CAPTURE_FAILED', 'Этот Android или WebView не поддерживает показ экрана'),
  )
}

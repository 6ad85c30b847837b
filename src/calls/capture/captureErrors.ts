export type DisplayCaptureCode =
  | 'DISPLAY_CANCELLED'
  | 'DISPLAY_SOURCE_GONE'
  | 'DISPLAY_AUDIO_START_FAILED'
  | 'DISPLAY_AUDIO_MISSING'
  | 'DISPLAY_CAPTURE_FAILED'
  | 'DISPLAY_AUDIO_SEND_FAILED'

/** Why a screen isn't shown; the message is for the user. */
export class DisplayCaptureError extends Error {
  override readonly name = 'DisplayCaptureError'

  readonly code: DisplayCaptureCode

  constructor(code: DisplayCaptureCode, message: string) {
    super(message)
    this.code = code
  }
}

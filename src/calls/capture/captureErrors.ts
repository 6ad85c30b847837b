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

/** The display's sound can't be had. */
export const soundFailure = (message: string): DisplayCaptureError =>
  new DisplayCaptureError('DISPLAY_AUDIO_START_FAILED', message)

export const NOT_ISOLATED =
  'Windows не подтвердила исключение звука Tremzor. Выберите отдельный аудиовход или начните показ без звука устройства.'

/** The browser's refusals have no code, only names. */
export function toDisplayCaptureError(error: unknown): DisplayCaptureError {
  if (error instanceof DisplayCaptureError) return error
  const { name, message } = error instanceof Error ? error : { name: '', message: '' }
  if (name === 'NotAllowedError' || name === 'AbortError')
    return new DisplayCaptureError('DISPLAY_CANCELLED', 'Показ отменён или не разрешён')
  if (name === 'NotFoundError')
    return new DisplayCaptureError(
      'DISPLAY_SOURCE_GONE',
      'Окно или экран больше недоступны. Обновите список и выберите источник заново.',
    )
  if (name === 'NotReadableError' && /(could not|failed to) start audio source/i.test(message))
    return soundFailure(
      'Не удалось запустить звук устройства. Проверьте устройство вывода Windows и повторите показ со звуком.',
    )
  return new DisplayCaptureError(
    'DISPLAY_CAPTURE_FAILED',
    'Не удалось запустить демонстрацию. Выберите открытое окно или экран заново.',
  )
}

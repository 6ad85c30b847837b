import { signal } from '@/core/signal'

const MESSAGES = {
  CAMERA_NOT_FOUND:
    'Камера не найдена. Подключите камеру и проверьте, видна ли она в настройках устройства. На Windows проверьте доступ к камере для классических приложений.',
  CAMERA_PERMISSION_DENIED: 'Нет доступа к камере. Разрешите камеру для Tremzor в настройках приложения или сайта.',
  CAMERA_BUSY: 'Камера занята или недоступна. Закройте другие приложения, использующие её, и попробуйте ещё раз.',
  CAMERA_CONSTRAINT_UNSUPPORTED:
    'Камера не поддерживает выбранные параметры. Выберите другую камеру или проверьте её настройки.',
  CAMERA_OPEN_FAILED: 'Не удалось включить камеру. Проверьте подключение и разрешения, затем попробуйте ещё раз.',
}
type CameraErrorCode = keyof typeof MESSAGES

/** Why no camera opened: a code for the journal, a text for the user. */
export class CabinCameraCaptureError extends Error {
  override readonly name = 'CabinCameraCaptureError'
  readonly code: CameraErrorCode

  constructor(code: CameraErrorCode, message = MESSAGES[code], cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}

/** Browsers' names, those of older ones too. */
const CODES = new Map<string, CameraErrorCode>([
  ['NotFoundError', 'CAMERA_NOT_FOUND'],
  ['DevicesNotFoundError', 'CAMERA_NOT_FOUND'],
  ['NotAllowedError', 'CAMERA_PERMISSION_DENIED'],
  ['PermissionDeniedError', 'CAMERA_PERMISSION_DENIED'],
  ['SecurityError', 'CAMERA_PERMISSION_DENIED'],
  ['NotReadableError', 'CAMERA_BUSY'],
  ['TrackStartError', 'CAMERA_BUSY'],
  ['OverconstrainedError', 'CAMERA_CONSTRAINT_UNSUPPORTED'],
  ['ConstraintNotSatisfiedError', 'CAMERA_CONSTRAINT_UNSUPPORTED'],
])

export function toCameraError(failure: unknown): CabinCameraCaptureError {
  if (failure instanceof CabinCameraCaptureError) return failure
  const code = CODES.get((failure as { name?: string } | null)?.name ?? '') ?? 'CAMERA_OPEN_FAILED'
  return new CabinCameraCaptureError(code, undefined, failure)
}

type CameraEvent = CameraErrorCode | 'CAMERA_REQUESTED' | 'CAMERA_ON' | 'CAMERA_OFF'
const listeners = signal<[event: CameraEvent]>()

export const onCameraEvent = listeners.subscribe

export function emitCameraEvent(event: CameraEvent): void {
  listeners.tell(event)
}

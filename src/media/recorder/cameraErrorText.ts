import { userErrorText } from '@/core/errorText'

/** What to tell the user, and what to do about it. `switching`: another camera was asked for. */
export function cameraErrorText(error: unknown, switching: boolean): string {
  const { name, message } = error instanceof Error ? error : { name: '', message: '' }
  if (name === 'NotFoundError' || /device not found/i.test(message))
    return switching
      ? 'Вторая камера не ответила. Закройте другие приложения с камерой и попробуйте сменить её ещё раз.'
      : 'Камера не найдена. Закройте другие приложения с камерой и откройте снова.'
  if (name === 'NotAllowedError' || /permission|denied/i.test(message))
    return 'Нет доступа к камере. Разрешите её в настройках телефона.'
  if (switching) return 'Не удалось сменить камеру'
  return userErrorText(error, 'Нет доступа к камере или микрофону')
}

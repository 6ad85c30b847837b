import { userErrorText } from '@/core/errorText'

/** Why no microphone opened, for the user: browsers say it in English. */
export function microphoneErrorText(error: unknown): string {
  const name = error instanceof Error ? error.name : ''
  if (name === 'NotAllowedError' || name === 'SecurityError') return 'Нет доступа к микрофону'
  return name === 'NotFoundError' ? 'Микрофон не найден' : userErrorText(error, 'Микрофон не открылся')
}

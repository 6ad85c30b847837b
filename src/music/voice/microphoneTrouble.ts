const NO_MIC_NOTICE = 'Без микрофона: вы слушаете. Разрешить – в настройках'
const NO_USABLE_MIC_NOTICE = 'Вы слушаете. Выберите доступный микрофон в настройках каюты'

const MIC_DENIED_ERROR_NAMES = ['NotAllowedError', 'NotFoundError', 'NotReadableError', 'SecurityError']
const CONSTRAINT_ERROR_NAMES = ['OverconstrainedError', 'ConstraintNotSatisfiedError']

/** The browser's error may stand behind one that has a text for the user. */
const isNamed = (error: unknown, names: readonly string[]): boolean =>
  error instanceof Error && (names.includes(error.name) || isNamed(error.cause, names))

/** What to tell somebody who can only listen for want of a microphone; nothing when the failure is another one. */
export function listenerNotice(error: unknown): string | undefined {
  if (isNamed(error, CONSTRAINT_ERROR_NAMES)) return NO_USABLE_MIC_NOTICE
  return isNamed(error, MIC_DENIED_ERROR_NAMES) ? NO_MIC_NOTICE : undefined
}

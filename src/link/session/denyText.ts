import type { DenyReason } from '@/link/frames/packetBodies'

const TEXTS: Record<DenyReason, string> = {
  pin: 'PIN не подошёл.',
  closed: 'Вам закрыли доступ к этому компьютеру.',
  nopin: 'На компьютере не задан PIN.',
  wait: 'Слишком много неверных PIN. Попробуйте позже.',
  declined: 'Клиент отклонил запрос.',
  busy: 'Там сейчас идёт другой сеанс или ждёт ответа другой запрос. Попробуйте позже.',
  trusted: 'Настроенный доверенный доступ недоступен.',
}

/** Why the other side doesn't let this device in, for the user. */
export const linkDenyText = (reason: DenyReason | ''): string => (reason ? TEXTS[reason] : 'Не пустили.')

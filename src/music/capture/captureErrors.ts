const TEXTS: Record<string, string> = {
  unsupported: 'Эта система не поддерживает передачу звука приложения',
  'source-gone': 'Приложение закрылось или выбор устарел. Обновите список',
  permission: 'Разрешите системный захват звука',
  cancelled: 'Выбор источника звука отменён',
  busy: 'Передача звука уже запускается',
}

/** What to tell the user of a reason, a shell's or our own. */
export const captureErrorFor = (code: unknown): Error =>
  new Error(
    typeof code === 'string' && Object.hasOwn(TEXTS, code) ? TEXTS[code] : 'Не удалось подключить звук приложения',
  )

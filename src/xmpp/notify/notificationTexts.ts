const LABELS: readonly [RegExp, string][] = [
  [/\.(jpe?g|png|gif|webp|bmp|heic)$/, 'Фото'],
  [/\.(mp4|webm|mov|mkv)$/, 'Видео'],
  [/\.(og[ga]|opus|m4a|aac|mp3|wav)$/, 'Голосовое сообщение'],
]

/** What a link to an encrypted file is called in a notification. */
export function attachmentLabel(link: string): string {
  const path = link.split('#', 1)[0]!.toLowerCase()
  return LABELS.find(([extension]) => extension.test(path))?.[1] ?? 'Файл'
}

const OMEMO_NOTICE = 'I sent you an OMEMO'

export const isOmemoNotice = (text: string): boolean => text.startsWith(OMEMO_NOTICE)

/** Shown instead of sender and text while others see the screen. */
export const HIDDEN_FROM_VIEWERS = {
  title: 'Tremzor',
  body: 'Новое сообщение. Пока виден ваш экран, текст скрыт.',
}

/** The text of a notification: never a link, never a notice about encryption. */
export function notificationText(text: string, omemoError = false): string {
  const trimmed = text.trim()
  if (trimmed.startsWith('aesgcm://')) return attachmentLabel(trimmed)
  if (!trimmed || isOmemoNotice(trimmed) || omemoError) return 'Новое сообщение'
  return trimmed.slice(0, 120)
}

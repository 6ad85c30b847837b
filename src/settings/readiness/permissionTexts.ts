import type { PlatformKind } from '@/core/platform/detect'
import type {
  PermissionKey,
  PermissionReport,
  PermissionRow,
  PermissionWord,
} from '@/settings/readiness/permissionReport'

const permissionStateLabels: Record<PermissionWord, string> = {
  granted: 'Разрешено',
  denied: 'Не разрешено',
  prompt: 'Ещё не разрешено',
  'prompt-with-rationale': 'Нужно ваше решение',
  unknown: 'Не удалось проверить',
}

/** What a permission is for, and what is lost without it. */
export const permissionTexts: Record<PermissionKey, { title: string; detail: string; consequence: string }> = {
  notifications: {
    title: 'Уведомления',
    detail: 'Для сообщений и входящих звонков, когда приложение не открыто.',
    consequence: 'Без них можно пропустить сообщение или входящий звонок.',
  },
  microphone: {
    title: 'Микрофон',
    detail: 'Для звонков и голосовых сообщений. Для переписки не обязателен.',
    consequence: 'Без доступа собеседники не услышат вас в звонках и каютах.',
  },
  camera: {
    title: 'Камера',
    detail: 'Для видеозвонков и снимков. Для переписки не обязательна.',
    consequence: 'Без доступа не получится включить своё видео или сделать снимок.',
  },
  battery: {
    title: 'Экономия батареи',
    detail: 'Отключите её для Tremzor, чтобы поддерживать связь при заблокированном экране.',
    consequence: 'Экономия батареи может задерживать сообщения и звонки, пока приложение в фоне.',
  },
}

export function permissionStateText({ key, state }: PermissionRow): string {
  if (key === 'battery' && state !== 'unknown') return state === 'granted' ? 'Отключена' : 'Ещё не отключена'
  return permissionStateLabels[state]
}

export const PLATFORM_NOTES: Record<PlatformKind, string> = {
  android: 'Геопозиция и автозапуск настраиваются отдельно, по необходимости.',
  desktop: 'Системные ограничения Windows здесь не проверяются.',
  web: 'Права сайта меняются в настройках браузера. Доступ к микрофону и камере запрашивается при использовании.',
}

/** The system still asks the user. */
export const asks = ({ state }: PermissionRow): boolean => state === 'prompt' || state === 'prompt-with-rationale'

export function permissionActionLabel({ platform }: PermissionReport, row: PermissionRow): string {
  if (platform !== 'android') return row.key === 'notifications' && asks(row) ? 'Разрешить' : 'Где разрешить'
  return row.key === 'battery' || !asks(row) ? 'Открыть настройки' : 'Разрешить'
}

/** Where the user himself can allow it. */
export function permissionGuidance(platform: PlatformKind, key: PermissionKey): string {
  if (platform !== 'desktop')
    return `В меню сайта рядом с адресом откройте разрешения и проверьте ${permissionTexts[key].title.toLowerCase()}. В Safari на iPhone настройки сайта доступны через меню страницы. После изменения вернитесь сюда. Микрофон и камера запрашиваются при использовании соответствующей функции.`
  if (key === 'notifications')
    return 'Откройте Параметры Windows → Система → Уведомления и проверьте уведомления Tremzor. Состояние системного переключателя здесь не считывается. Затем вернитесь в приложение.'
  return `Откройте Параметры Windows → Конфиденциальность (или «Конфиденциальность и безопасность») → ${key === 'camera' ? 'Камера' : 'Микрофон'}. Проверьте доступ для классических приложений. Затем вернитесь в Tremzor и нажмите «Проверить снова».`
}

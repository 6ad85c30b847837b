/*
 * Turns what the platform says of its notifications into one row of the self-check. A browser is
 * judged by the text of a report, Android by the phone's own diagnostics, anything else by the
 * window's permission. The judges leave out the name, which is added at the end, and a failure on
 * the way becomes a "warn" row instead of a rejection.
 */
import { detectPlatform } from '@/core/platform/detect'
import { getCallDiagnostics } from '@/settings/android/keepAlive'
import type { SelfCheckRow } from '@/settings/check/checkRow'
import { webPushDiagnostics } from '@/settings/push/webPush'

type Result = Omit<SelfCheckRow, 'name'>

const WEB_NEEDS = [
  /разрешение:\s*выдано/,
  /служебный обработчик:\s*есть/,
  /подписка:\s*есть/,
  /шлюз подтвердил адрес:\s*да/,
]

export function judgeWebPush(report: string): Result {
  const detail = report.split('\n', 1)[0]!
  // Tested before the needs, so one bad word outweighs them. The trailing space counts: "нет" at
  // the end of a line doesn't match and leads to "skip".
  if (/не |нет |запрещ/i.test(report))
    return { level: 'warn', detail, advice: 'Подробности в Параметры → Пуш → Проверить.' }
  return { level: WEB_NEEDS.every((need) => need.test(report)) ? 'ok' : 'skip', detail }
}

async function onAndroid(): Promise<Result> {
  const allowed = (await getCallDiagnostics())?.notificationsEnabled
  // Null after a failure or silence, and the field is outside input: only a real boolean is
  // judged.
  if (typeof allowed !== 'boolean') return { level: 'skip', detail: 'состояние Android недоступно' }
  return allowed
    ? {
        level: 'ok',
        detail: 'разрешены в Android',
        advice: 'Доставка сообщений и звонков этой проверкой не подтверждается.',
      }
    : { level: 'bad', detail: 'выключены в Android', advice: 'Разрешите уведомления для Tremzor в настройках Android.' }
}

/**
 * Anything but a denial gives "skip", not "ok".
 */
const onDesktop = (): Result =>
  Notification.permission === 'denied'
    ? {
        level: 'bad',
        detail: 'запрещены для окна приложения',
        advice: 'Разрешите уведомления для Tremzor в настройках системы.',
      }
    : {
        level: 'skip',
        detail: 'системные ограничения Windows здесь не проверены',
        advice: 'Проверьте уведомления Tremzor и режим «Не беспокоить» в Windows.',
      }

/** Whether the device lets notifications through. That one arrives is another matter. */
export async function checkPush(): Promise<SelfCheckRow> {
  const name = 'Уведомления'
  try {
    const platform = detectPlatform()
    if (platform === 'web') return { name, ...judgeWebPush(await webPushDiagnostics()) }
    return { name, ...(platform === 'android' ? await onAndroid() : onDesktop()) }
  } catch {
    return { name, level: 'warn', detail: 'проверка уведомлений недоступна' }
  }
}

import type { CallDiagnostics } from '@/settings/android/keepAlive'

const BUCKETS: Partial<Record<number, string>> = {
  5: 'без ограничений (исключение)',
  10: 'активная – ограничений нет',
  20: 'рабочая – лёгкие ограничения',
  30: 'нечастая – пуши уже придерживаются',
  40: 'РЕДКАЯ – пуши сильно урезаны, звонок может не прийти',
  45: 'ОГРАНИЧЕННАЯ – пуши почти не доставляются',
}

/** How far Android lets the app run in the background. */
const standbyBucketText = (bucket: number | undefined): string => BUCKETS[bucket ?? 0] ?? 'неизвестна'

function pushPriorityText(delivered: number | undefined, sent: number | undefined): string {
  const word = delivered === 1 ? 'срочный' : delivered === 2 ? 'обычный' : 'нет данных'
  return word + (sent === 1 && delivered === 2 ? ' – снижен системой' : '')
}

const STRICT_MAKERS = /xiaomi|redmi|poco|huawei|honor|oppo|vivo|realme/i

const timeOf = (at: number) => new Date(at).toLocaleString('ru')

function serviceState(running: boolean | undefined): string {
  if (running === undefined) return 'нет данных'
  return running ? 'работает' : 'остановлена'
}

/** Why a call doesn't ring on this phone. */
export function callReport(found: CallDiagnostics | null): string {
  if (!found) return 'только на телефоне'
  const { notificationsEnabled, fullScreenIntent, manufacturer = '', lastPushAt, lastServiceErrorAt } = found
  const lines = [
    `уведомления: ${notificationsEnabled ? 'разрешены' : 'ЗАПРЕЩЕНЫ – звонка не будет'}`,
    `окно звонка поверх замка: ${fullScreenIntent ? 'разрешено' : 'ЗАПРЕЩЕНО – придёт обычное уведомление вместо звонка'}`,
    `канал звонков: ${found.callChannel ?? '?'}`,
    `производитель: ${manufacturer || '?'}`,
    `служба связи: ${serviceState(found.serviceRunning)}`,
    lastPushAt
      ? `последний пуш дошёл: ${timeOf(lastPushAt)} (${found.lastPushAgoMin ?? '?'} мин назад, тип ${found.lastPushKind || '?'})`
      : 'последний пуш дошёл: НИ РАЗУ – до телефона не доходило ничего',
    `корзина простоя: ${standbyBucketText(found.standbyBucket)}`,
    `приоритет последнего пуша: ${pushPriorityText(found.lastPushPriority, found.lastPushOriginalPriority)}`,
  ]
  if (found.lastServiceError)
    lines.push(
      `последняя ошибка службы: ${found.lastServiceError}${lastServiceErrorAt ? ` (${timeOf(lastServiceErrorAt)})` : ''}`,
    )
  if (STRICT_MAKERS.test(manufacturer))
    lines.push(
      '',
      'У этого производителя сверх системных прав нужны свои: «Автозапуск» и «Всплывающие окна в фоне» в настройках приложения. Без них Android не даст поднять окно звонка из фона.',
    )
  return lines.join('\n')
}

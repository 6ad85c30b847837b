import type { NamedTimer, TimerResult } from '@/assistant/timers/namedTimers'

const twoDigits = (value: number) => String(value).padStart(2, '0')

/** "1 мин 30 с" */
export function formatDurationWords(seconds: number): string {
  const parts: [number, string][] = [
    [Math.floor(seconds / 3600), 'ч'],
    [Math.floor(seconds / 60) % 60, 'мин'],
    [seconds % 60, 'с'],
  ]
  return parts.flatMap(([count, unit]) => (count > 0 ? [`${count} ${unit}`] : [])).join(' ')
}

/** "1:30", from an hour on "1:00:00" */
export function formatTimerClock(seconds: number): string {
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60]
  return `${hours > 0 ? `${hours}:${twoDigits(minutes)}` : minutes}:${twoDigits(seconds % 60)}`
}

const secondsLeft = (ms: number) => Math.max(0, Math.ceil(ms / 1000))

/** Minutes and seconds until then, however many minutes. */
export function formatCountdown(deadline: number): string {
  const seconds = secondsLeft(deadline - Date.now())
  return `${Math.floor(seconds / 60)}:${twoDigits(seconds % 60)}`
}

export function timerRemainingSeconds(timer: NamedTimer): number {
  if (timer.kind === 'due') return 0
  return secondsLeft(timer.kind === 'paused' ? timer.remainingMs : timer.deadline - Date.now())
}

export const timerDisplayName = ({ name }: NamedTimer): string => name || 'Таймер'

export const dueTitle = (name: string): string => `${name ? `«${name}»` : 'ТРЕ'} · Время вышло`

const FAILURES: Record<Extract<TimerResult, { ok: false }>['reason'], string> = {
  limit: 'Список заполнен. Завершите или уберите один из таймеров.',
  changed: 'Таймер уже изменился. Проверьте список.',
  invalid: 'Проверьте длительность и имя таймера.',
  unavailable: 'Не удалось сохранить таймер на этом устройстве.',
}

/** Empty after a success. */
export const timerResultText = (result: TimerResult): string => (result.ok ? '' : FAILURES[result.reason])

import type { NamedTimer, TimerResult } from '@/assistant/timers/namedTimers'

/** "1 мин 30 с" */
export const formatDurationWords = (_seconds: number): string => ''
/** "1:30" */
export const formatTimerClock = (_seconds: number): string => ''
export const timerRemainingSeconds = (_timer: NamedTimer): number => 0
export const timerDisplayName = ({ name }: NamedTimer): string => name || 'Таймер'
export const timerResultText = (_result: TimerResult): string => ''

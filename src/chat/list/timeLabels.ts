const MONTHS = [
  'января',
  'февраля',
  'марта',
  'апреля',
  'мая',
  'июня',
  'июля',
  'августа',
  'сентября',
  'октября',
  'ноября',
  'декабря',
] as const
const WEEKDAYS = ['вс', 'пн', 'вт', 'ср', 'чт', 'пт', 'сб'] as const

const pad = (value: number) => String(value).padStart(2, '0')

/** Whole local days between two times. A day of 23 or 25 hours counts as one. */
function daysBetween(earlier: number, later: number): number {
  const midnight = (time: number) => new Date(time).setHours(0, 0, 0, 0)
  return Math.round((midnight(later) - midnight(earlier)) / 86_400_000)
}

/** Equal keys mean the same local day. */
export function dayKey(time: number): string {
  const date = new Date(time)
  return `${date.getFullYear()}-${date.getMonth()}-${date.getDate()}`
}

/** The line between two days of a conversation. */
export function dayLabel(time: number, now = Date.now()): string {
  const days = daysBetween(time, now)
  if (days <= 0) return 'Сегодня'
  if (days === 1) return 'Вчера'
  const date = new Date(time)
  const label = `${date.getDate()} ${MONTHS[date.getMonth()]}`
  return date.getFullYear() === new Date(now).getFullYear() ? label : `${label} ${date.getFullYear()}`
}

export function formatHourMinute(time: number): string {
  const date = new Date(time)
  return `${pad(date.getHours())}:${pad(date.getMinutes())}`
}

/** The time in a row of the chat list: shorter the longer ago. */
export function chatTimeLabel(time: number | undefined, now = Date.now()): string {
  if (!time || !Number.isFinite(time)) return ''
  const days = daysBetween(time, now)
  if (days <= 0) return formatHourMinute(time)
  if (days === 1) return 'вчера'
  const date = new Date(time)
  if (days < 7) return WEEKDAYS[date.getDay()]!
  const label = `${pad(date.getDate())}.${pad(date.getMonth() + 1)}`
  const year = date.getFullYear()
  return year === new Date(now).getFullYear() ? label : `${label}.${pad(year % 100)}`
}

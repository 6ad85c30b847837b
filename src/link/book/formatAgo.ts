const MINUTE = 60_000
const HOUR = 60 * MINUTE
const twoDigits = (value: number) => String(value).padStart(2, '0')

/** How long ago it was, as short as can be. */
export function formatAgo(at: number, now = Date.now()): string {
  const age = Math.max(0, now - at)
  if (age < MINUTE) return 'только что'
  if (age < HOUR) return `${Math.floor(age / MINUTE)} мин назад`
  if (age < 24 * HOUR) return `${Math.floor(age / HOUR)} ч назад`
  if (age < 48 * HOUR) return 'вчера'
  const day = new Date(at)
  return `${twoDigits(day.getDate())}.${twoDigits(day.getMonth() + 1)}`
}

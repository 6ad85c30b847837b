export const WALKING_KMH = 5
export const DRIVING_KMH = 40

export function formatDistance(metres: number): string {
  const rounded = Math.round(metres)
  if (rounded < 1000) return `${rounded} м`
  const km = (metres / 1000).toFixed(1)
  return `${Number(km) < 10 ? km : Math.round(metres / 1000)} км`
}

export function formatTravelTime(metres: number, kmh: number): string {
  const exact = (metres / 1000 / kmh) * 60
  if (exact < 1) return '<1 мин'
  const minutes = Math.round(exact)
  return minutes < 60 ? `${minutes} мин` : `${Math.floor(minutes / 60)} ч ${minutes % 60} мин`
}

/** @param time in milliseconds, as are all times here */
export function formatSeenAgo(time: number, now = Date.now()): string {
  const seconds = Math.max(0, Math.round((now - time) / 1000))
  if (seconds < 5) return 'сейчас'
  if (seconds < 60) return `${seconds} сек назад`
  const minutes = Math.round(seconds / 60)
  return minutes < 100 ? `${minutes} мин назад` : `${Math.round(minutes / 60)} ч назад`
}

const kmh = (metresPerSecond: number) => `${Math.round(metresPerSecond * 3.6)} км/ч`
const atLeast = (speed: number | undefined, least: number): speed is number =>
  speed !== undefined && Number.isFinite(speed) && speed >= least

/** Nothing for somebody who stands. */
export const formatSpeedKmh = (speed: number | undefined): string => (atLeast(speed, 0.4) ? kmh(speed) : '')
export const formatMaxSpeed = (speed: number | undefined): string => (atLeast(speed, 0.5) ? kmh(speed) : 'пока нет')

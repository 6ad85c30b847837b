const twoDigits = (value: number) => String(value).padStart(2, '0')

export function formatTrackTime(ms: number): string {
  const seconds = Number.isFinite(ms) ? Math.max(0, Math.floor(ms / 1000)) : 0
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60]
  return hours > 0
    ? `${hours}:${twoDigits(minutes)}:${twoDigits(seconds % 60)}`
    : `${minutes}:${twoDigits(seconds % 60)}`
}

export const formatCountdown = (ms: number): string => `${(Math.max(0, ms) / 1000).toFixed(1)} с`

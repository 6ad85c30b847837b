export const positiveOrZero = (value: number): number => (Number.isFinite(value) && value > 0 ? value : 0)

/** 75.9 as "1:15". */
export function formatPlayerTime(seconds: number): string {
  const whole = Math.floor(positiveOrZero(seconds))
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`
}

/** 1.5 as "1.5×". */
export const formatSpeed = (speed: number): string => `${Math.round(speed * 10) / 10}×`

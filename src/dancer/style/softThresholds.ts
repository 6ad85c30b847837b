import { cubicStep } from '@/dancer/moves/easing'

/** 0 up to `from`, 1 from `to` on, without a corner between. */
export const smoothStep = (x: number, from: number, to: number): number => cubicStep((x - from) / (to - from))

/** 1 up to `from`, 0 from `to` on. */
export const smoothFall = (x: number, from: number, to: number): number => 1 - smoothStep(x, from, to)

/** 1 between the two; it fades out over `width` on each side. */
export const smoothWindow = (x: number, low: number, high: number, width: number): number =>
  smoothStep(x, low - width, low) * smoothFall(x, high, high + width)

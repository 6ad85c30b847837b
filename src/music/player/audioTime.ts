import { musicNow } from '@/music/clock/musicNow'

/** One reading can be some milliseconds off. */
const READINGS = 5

let readings: number[] = []

/** The output stood still, or is another one: what was read before says nothing. */
export const forgetAudioTime = (): void => void (readings = [])

/** By how many ms the context's time is ahead of `musicNow` for a sample that is heard at this moment. */
function difference(context: AudioContext): number {
  const { contextTime = 0, performanceTime = 0 } = context.getOutputTimestamp?.() ?? {}
  if (contextTime > 0 && performanceTime > 0) return contextTime * 1000 - (performance.timeOrigin + performanceTime)
  const latency = (context.outputLatency || 0) + (context.baseLatency || 0)
  return (context.currentTime - latency) * 1000 - musicNow()
}

/** To be called now and then while something plays. */
export function readAudioTime(context: AudioContext): void {
  if (context.state === 'running') readings = [...readings, difference(context)].slice(-READINGS)
}

/** The context's time, in seconds, of the sample that is heard at a moment of `musicNow`. */
export function ctxTimeForLocal(context: AudioContext, localMs: number): number {
  if (readings.length === 0) readAudioTime(context)
  const sorted = readings.toSorted((a, b) => a - b)
  return (localMs + (sorted[sorted.length >> 1] ?? difference(context))) / 1000
}

import { musicNow } from '@/music/clock/musicNow'

/** One reading can be some milliseconds off. */
const READINGS = 5

const SAME_DELAY_MS = 2

let readings: number[] = []

/** The output stood still, or is another one: what was read before says nothing. */
export const forgetAudioTime = (): void => void (readings = [])

/** By how many ms the context's time is ahead of `musicNow` for a sample that is heard at this moment. */
function difference(context: AudioContext): number {
  const { contextTime = 0, performanceTime = 0 } = context.getOutputTimestamp?.() ?? {}
  const { currentTime } = context
  const outputLatency = context.outputLatency || 0
  const heardAfter = (latency: number) => (currentTime - latency) * 1000 - musicNow()
  if (contextTime <= 0 || performanceTime <= 0) return heardAfter(outputLatency + (context.baseLatency || 0))
  // Firefox takes the output's delay off both times, so that it cancels out.
  const behind = [(currentTime - contextTime) * 1000, performance.now() - performanceTime]
  const isTwice = behind.every((ms) => Math.abs(ms - outputLatency * 1000) < SAME_DELAY_MS)
  return isTwice ? heardAfter(outputLatency) : contextTime * 1000 - (performance.timeOrigin + performanceTime)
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

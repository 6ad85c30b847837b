import { perAccount } from '@/core/account/perAccount'
import { setFields } from '@/core/setFields'

/*
 * The server's time, for whatever is compared with times that the server or another device gave. What a device
 * compares with itself alone goes by `Date.now()`, and a pause between two tries by `steadyNow()`.
 */

/** The answer has whole seconds, and a clock that people set is seldom better. */
const TOLERANCE_MS = 2000
/** An answer this far away says more about the server than about this device. */
const MAX_DIFFERENCE_MS = 24 * 3_600_000
/** A clock that left the monotonic one by more was set meanwhile, or the device slept. */
const MAX_DRIFT_MS = 5000

/** When a question left, or when its reply came, by both clocks. */
interface ClockReading {
  local: number
  monotonic: number
}
export const readClocks = (): ClockReading => ({ local: Date.now(), monotonic: performance.now() })

let seen = readClocks()
let lost = 0

/**
 * `Date.now()`, but a clock that is set back doesn't take it along. `performance.now()` stands still while a phone or a
 * laptop sleeps: a pause of an hour could last for days.
 */
export function steadyNow(): number {
  const now = readClocks()
  const missing = now.monotonic - seen.monotonic - (now.local - seen.local)
  if (missing > TOLERANCE_MS) lost += missing
  seen = now
  return now.local + lost
}

const state = perAccount((): { difference: number; answered: ClockReading | null } => ({
  difference: 0,
  answered: null,
}))

/** Now, in ms: by the server's clock while this device's is known to differ, else by the device's. */
export const serverNow = (): number => Date.now() + state().difference

/** Before all that comes from now on. An archive tells whole seconds. */
export const beforeNow = (): number => Math.floor(serverNow() / 1000) * 1000 - 1

/**
 * Whether another device said at about this time that it is now: by the server's clock, or by a right one of a program
 * that doesn't ask for the server's.
 */
export const isAboutNow = (time: number, toleranceMs: number): boolean =>
  [serverNow(), Date.now()].some((now) => Math.abs(now - time) <= toleranceMs)

/** Whether the server told its time, so that `serverNow()` holds on every device. */
export const isServerTimeKnown = (): boolean => state().answered !== null

/**
 * Takes what the server answered to a question asked at `asked`; NaN when it tells no time. Never runs ahead of the
 * server: what comes next would then count as older than what was read just before.
 */
export function noteServerTime(time: number, asked: ClockReading): void {
  const answered = readClocks()
  const difference = time - answered.local
  const usable = Math.abs(difference) <= MAX_DIFFERENCE_MS
  const mayBeRight = time >= asked.local - TOLERANCE_MS && time <= answered.local + TOLERANCE_MS
  setFields(state(), { difference: usable && !mayBeRight ? difference : 0, answered: usable ? answered : null })
}

/** Whether this device's clock was set since the server told its time. */
export function hasClockMoved(): boolean {
  const { answered } = state()
  const now = readClocks()
  return answered !== null && Math.abs(now.local - answered.local - (now.monotonic - answered.monotonic)) > MAX_DRIFT_MS
}

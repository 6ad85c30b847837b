import { WEB_APP_ORIGIN } from '@/core/deployment'
import { nativeHttp } from '@/core/net/nativeFetch'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'

/** A clock for time-checked messages that doesn't depend on how the device's own clock is set. */

const REFERENCE_CLOCK_TIMEOUT_MS = 2500
const REFERENCE_CLOCK_VALID_MS = 10 * 60_000
const REFERENCE_CLOCK_RETRY_MS = 15_000
const REFERENCE_CLOCK_MAX_SKEW_MS = 24 * 3_600_000
const MAX_DRIFT_MS = 5000
/** The Date header counts whole seconds: on average it is half of one behind. */
const HALF_SECOND_MS = 500

/** The reference time at one moment, with the monotonic and the device clock of that moment. */
let sample: { time: number; observed: number; local: number } | undefined
let failedAt = -Infinity
let pending: Promise<void> | undefined

function referenceTime(): number | undefined {
  if (!sample) return undefined
  const elapsed = performance.now() - sample.observed
  const drift = Math.abs(Date.now() - sample.local - elapsed)
  const valid = elapsed >= 0 && elapsed < REFERENCE_CLOCK_VALID_MS && drift < MAX_DRIFT_MS
  return valid ? sample.time + elapsed : undefined
}

/** Now, in ms: by the reference clock while it is known, else by the device's. */
export const referenceNow = (): number => Math.round(referenceTime() ?? Date.now())

/** The time of an answer that no cache kept. */
function answeredTime(status: number | undefined, header: (name: string) => string | null): number | null {
  const age = header('age')
  return status === 200 && (age === null || /^0+$/.test(age.trim())) ? Date.parse(header('date') ?? '') : null
}

const clockUrl = () => `${WEB_APP_ORIGIN}/?link-clock=${crypto.randomUUID()}`

async function nativeReferenceTime(): Promise<number | null> {
  const response = await nativeHttp()?.request({
    url: clockUrl(),
    method: 'HEAD',
    connectTimeout: REFERENCE_CLOCK_TIMEOUT_MS,
    readTimeout: REFERENCE_CLOCK_TIMEOUT_MS,
    disableRedirects: true,
  })
  const headers = Object.entries(response?.headers ?? {})
  return answeredTime(response?.status, (name) => {
    const value = headers.find(([key]) => key.toLowerCase() === name)?.[1]
    return (Array.isArray(value) ? value[0] : value) ?? null
  })
}

async function pageReferenceTime(): Promise<number | null> {
  const { status, headers } = await fetch(clockUrl(), {
    method: 'HEAD',
    cache: 'no-store',
    credentials: 'omit',
    redirect: 'error',
    signal: AbortSignal.timeout(REFERENCE_CLOCK_TIMEOUT_MS),
  })
  return answeredTime(status, (name) => headers.get(name))
}

/** How this page can ask for the time; none where it can't. */
function timeSource(): (() => Promise<number | null>) | undefined {
  const bridge = platformBridge()
  if (typeof bridge?.linkReferenceTime === 'function') return async () => (await bridge.linkReferenceTime?.()) ?? null
  if (isNativeAndroid()) return nativeReferenceTime
  return typeof location !== 'undefined' && location.origin === WEB_APP_ORIGIN ? pageReferenceTime : undefined
}

async function takeSample(ask: () => Promise<number | null>): Promise<void> {
  const asked = performance.now()
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<null>((resolve) => {
    timer = setTimeout(resolve, REFERENCE_CLOCK_TIMEOUT_MS, null)
  })
  const time = await Promise.race([ask(), timeout]).catch(() => null)
  clearTimeout(timer)
  const observed = performance.now()
  const local = Date.now()
  const took = observed - asked
  const good =
    time !== null && took <= REFERENCE_CLOCK_TIMEOUT_MS && Math.abs(time - local) <= REFERENCE_CLOCK_MAX_SKEW_MS
  if (good) sample = { time: time + HALF_SECOND_MS + took / 2, observed, local }
  else failedAt = observed
}

/** Asks for the time unless it is known, or a question just failed. Answers the running question. */
export function refreshReferenceClock(): Promise<void> | undefined {
  if (pending) return pending
  if (referenceTime() !== undefined || performance.now() - failedAt < REFERENCE_CLOCK_RETRY_MS) return undefined
  const ask = timeSource()
  if (!ask) return undefined
  pending = takeSample(ask).finally(() => {
    pending = undefined
  })
  return pending
}

/*
 * Gives the settings one set of calls for whichever radar is at hand: the Android plugin, the
 * desktop bridge or the measuring code of the page. Calls for status and measurement try them in
 * that order and read the answer field by field, since it arrives as unknown data. Orders such as
 * switching on or naming the account go through tell, which logs a failure and goes on; a failed
 * measurement reaches the caller.
 */
import { answerWithin } from '@/core/answerWithin'
import { recordOf } from '@/core/json'
import { log } from '@/core/log/logger'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import { isNativeAndroid, nativePlugin } from '@/core/platform/nativeRuntime'
import { webRadarProbe, webRadarSetAccount, webRadarStart, webRadarStatus } from '@/settings/radar/webRadar'

/* The phone and the desktop shell have radars of their own; a page without either measures by itself. */

interface RadarPlugin {
  setEnabled(state: { enabled: boolean }): Promise<unknown>
  getStatus(): Promise<unknown>
  probe(): Promise<unknown>
  setAccount(owner: { account: string }): Promise<unknown>
}

const STATUS_LIMIT_MS = 5000
const PROBE_LIMIT_MS = 60_000

/** What the settings show. */
export interface RadarStatus {
  lastVerdict: string
  lastOperator: string
  queued: number
}

export interface RadarProbeResult {
  operator: string
  verdictCode: string
  verdictLabel: string
  targets: { label: string; ok: boolean; ms?: number; detail: string }[]
}

/**
 * Undefined outside native Android, which lets the `?.` and `??` chains below pass on to the
 * bridge.
 */
const plugin = () => (isNativeAndroid() ? nativePlugin<RadarPlugin>('Radar') : undefined)

const text = (value: unknown) => (typeof value === 'string' ? value : '')
/**
 * NaN and the infinities are dropped too, so a bad duration is left out and a bad queue length
 * becomes 0.
 */
const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined)

/** Reads a measurement of any of the three. */
function toRadarReport(raw: unknown): RadarProbeResult {
  const { operator, verdictCode, verdictLabel, targets } = recordOf(raw)
  return {
    operator: text(operator),
    verdictCode: text(verdictCode),
    verdictLabel: text(verdictLabel),
    targets: (Array.isArray(targets) ? targets : []).map((target: unknown) => {
      const fields = recordOf(target)
      // The page's own targets keep the result under `hit`; a target without that is read as flat,
      // with `ok` and `ms` beside the label.
      const { ok, ms, detail } = recordOf(fields.hit ?? fields)
      return { label: text(fields.label), ok: ok === true, ms: number(ms), detail: text(detail) }
    }),
  }
}

/**
 * `act` is called inside the try, so an exception thrown before any promise exists is logged as
 * well.
 */
async function tell(failure: string, act: () => unknown): Promise<void> {
  try {
    await act()
  } catch (error) {
    log.warn('net', failure, error)
  }
}

/**
 * The `??` looks at the plugin's promise, not at its result, so the bridge is left alone once the
 * plugin was called. With neither there is nothing to do, as the page's radar follows the setting
 * by itself.
 */
export const setRadarEnabled = (enabled: boolean): Promise<void> =>
  tell(
    'radar setEnabled failed',
    () => plugin()?.setEnabled({ enabled }) ?? platformBridge()?.radarSetEnabled?.(enabled),
  )

/** Whose measurements these are. */
export async function syncRadarAccount(account: string): Promise<void> {
  // An empty name leaves the account set earlier in place.
  if (!account) return
  await tell('radar setAccount failed', () => {
    const phone = plugin()
    if (phone) return phone.setAccount({ account })
    const bridge = platformBridge()
    return bridge?.radarSetAccount ? bridge.radarSetAccount(account) : webRadarSetAccount(account)
  })
}

export async function startRadar(enabled: boolean): Promise<void> {
  const platform = detectPlatform()
  // On platforms other than these two nothing is started from here.
  if (platform === 'web') webRadarStart()
  else if (platform === 'android') await setRadarEnabled(enabled)
}

/** Null when it isn't known. */
export async function getRadarStatus(): Promise<RadarStatus | null> {
  // The shell's answer is awaited before the last `??`, so an empty answer falls back to the
  // page's own status. In runRadarProbe the promise itself is tested, and an empty answer there
  // counts as a failure.
  const ask = async () =>
    (await (plugin()?.getStatus() ?? platformBridge()?.radarGetStatus?.())) ?? (webRadarStatus() as unknown)
  const answer = await answerWithin<unknown>(STATUS_LIMIT_MS, ask, null)
  if (!answer) log.warn('net', 'radar getStatus failed')
  const { lastVerdict, lastOperator, queued } = recordOf(answer)
  return answer
    ? { lastVerdict: text(lastVerdict), lastOperator: text(lastOperator), queued: number(queued) ?? 0 }
    : null
}

/** Measures now. Rejects when that fails. */
export async function runRadarProbe(): Promise<RadarProbeResult> {
  const ask = () => plugin()?.probe() ?? platformBridge()?.radarProbe?.() ?? (webRadarProbe() as Promise<unknown>)
  // Thrown as it stands when time runs out or the answer is empty. A real error replaces it in the
  // catch below, which keeps the cause that a plain null would lose.
  let failure: unknown = new Error('радар не ответил')
  const answer = await answerWithin<unknown>(
    PROBE_LIMIT_MS,
    async () => {
      try {
        return await ask()
      } catch (error) {
        failure = error
        return null
      }
    },
    null,
  )
  if (answer) return toRadarReport(answer)
  log.error('net', 'runRadarProbe failed', failure)
  throw failure
}

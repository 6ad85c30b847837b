/*
 * Measures from the page which sites answer, stores the outcome in the browser and reports it. A
 * run loads the state, probes all targets, sends what was left from earlier runs, then sends or
 * queues its own report and saves the state. Runs by hand and by timer share one promise, so two
 * never work on the stored state at once within the page. webRadarStart keeps the timer in step
 * with the setting; the status is read from storage each time.
 */
import { RADAR_TARGETS, REPORT_URL } from '@/core/deployment'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { parseItem, writeItem } from '@/core/storedItem'
import {
  appendRadarHistory,
  moscowTime,
  RADAR_VERDICTS,
  type RadarDevice,
  type RadarHit,
  type RadarMeasurement,
  radarReport,
  radarReportText,
  radarVerdict,
  reportReason,
  type WebRadarState,
} from '@/settings/radar/radarReport'

/* The radar of a page without a shell that has its own. */

const STORAGE_KEY = 'tremzorchat-radar'
const TARGET_LIMIT_MS = 4000
const REPORT_LIMIT_MS = 10_000
const FIRST_AFTER_MS = 15_000
const EVERY_MS = 30 * 60_000
const LONGEST_QUEUE = 50
const SENT_AT_ONCE = 10

/**
 * Lives in memory and is used for the name when the session has no jid.
 */
let account = ''

function loadState(): WebRadarState {
  const empty: WebRadarState = {
    lastVerdict: '',
    lastOperator: '',
    lastReport: '',
    history: '',
    lastProbeAt: 0,
    lastHeartbeat: 0,
    queue: [],
  }
  const stored = parseItem(STORAGE_KEY)
  if (!stored || typeof stored !== 'object') return empty
  // Keeps just the known fields whose type matches the default: a stored history of 7 is dropped
  // and becomes ''. A damaged field costs that field, not the whole state.
  const sound = Object.entries(stored).filter(
    ([key, value]) => key in empty && typeof value === typeof empty[key as keyof WebRadarState],
  )
  const state = { ...empty, ...Object.fromEntries(sound) } as WebRadarState
  // The comparison above lets null and plain objects pass as a queue, since `typeof` calls them
  // all 'object'; hence the test for an array. Entries without a numeric `queuedAt` are dropped,
  // as the delay couldn't be worked out.
  const isQueued = (entry: unknown) => typeof (entry as { queuedAt?: unknown } | null)?.queuedAt === 'number'
  return { ...state, queue: Array.isArray(state.queue) ? state.queue.filter(isQueued) : [] }
}

/** Where nothing can be stored, the next measurement begins afresh. */
const saveState = (state: WebRadarState) => writeItem(STORAGE_KEY, JSON.stringify(state))

async function probeHttps(address: string): Promise<RadarHit> {
  const started = performance.now()
  // The changing parameter, together with `no-store`, keeps a cached copy from passing for a site
  // that answers.
  const url = `https://${address}${address.includes('?') ? '&' : '?'}_r=${Date.now()}`
  try {
    const signal = AbortSignal.timeout(TARGET_LIMIT_MS)
    // With `no-cors` the status can't be read, so an error page counts as reached too. The promise
    // rejects when no response comes or the time is up.
    await fetch(url, { mode: 'no-cors', cache: 'no-store', credentials: 'omit', signal })
    return { ok: true, ms: Math.round(performance.now() - started), detail: 'HTTPS ok' }
  } catch (error) {
    // The time limit rejects with TimeoutError. A failed connection shows up as TypeError, and
    // that name becomes the detail.
    const { name } = error as Error
    return { ok: false, detail: name === 'TimeoutError' || name === 'AbortError' ? 'timeout' : name }
  }
}

function deviceRecord(): RadarDevice {
  const who = useSession.getState().jid ?? account
  const agent = navigator.userAgent
  const browser = /(?:Chrome|Firefox|Safari|Edg|YaBrowser)\/[\d.]+/.exec(agent)?.[0] ?? '?'
  // The first match wins, so the order matters: Android agents also contain 'Linux', and those of
  // iPhones contain 'Mac OS'.
  const systems = { Android: /Android/, iOS: /iPhone|iPad/, Windows: /Windows/, macOS: /Mac OS/, Linux: /Linux/ }
  const system = Object.entries(systems).find(([, sign]) => sign.test(agent))?.[0] ?? '?'
  return {
    who: who ? `${who} (браузер)` : 'браузер',
    operator: /Android|iPhone|iPad/.test(agent) ? 'мобильный браузер' : 'ПК браузер',
    model: agent ? `браузер ${browser} ${system}` : 'браузер',
    isCellular: false,
    isWifi: false,
    isVpn: false,
  }
}

async function measure(): Promise<RadarMeasurement> {
  const device = deviceRecord()
  // All targets are asked at the same time, so the wait is that of the slowest, about four seconds
  // at worst. probeHttps turns failures into a hit with `ok: false`, so one dead site doesn't
  // reject the whole.
  const targets = await Promise.all(
    RADAR_TARGETS.map(async ({ label, address }) => ({ label, hit: await probeHttps(address) })),
  )
  // deviceRecord sets `isVpn` to false, so VPN_ACTIVE doesn't come out of a measurement by the
  // page.
  const verdictCode = radarVerdict(targets, device.isVpn)
  const verdictLabel = RADAR_VERDICTS[verdictCode]
  const timestamp = moscowTime(Date.now())
  const rawReport = radarReportText(device, targets, verdictLabel, timestamp)
  return { ...device, timestamp, verdictCode, verdictLabel, targets, rawReport }
}

/**
 * False stands for a refusal as well as for a request that failed, and in both cases the report
 * stays queued.
 */
async function sendRadarReport(payload: Record<string, unknown>): Promise<boolean> {
  try {
    const headers = { 'Content-Type': 'application/json' }
    const signal = AbortSignal.timeout(REPORT_LIMIT_MS)
    const { ok, status } = await fetch(REPORT_URL, { method: 'POST', headers, body: JSON.stringify(payload), signal })
    if (!ok) log.warn('net', 'радар: отчёт не принят', { status })
    return ok
  } catch (error) {
    log.warn('net', 'радар: отчёт не ушёл', errorText(error))
    return false
  }
}

/** Sends what waits, the oldest first, and answers what still does. */
async function flushQueue(queue: WebRadarState['queue']): Promise<WebRadarState['queue']> {
  let sent = 0
  // At most ten go out in one run: of 12 waiting, 2 stay behind even when everything is accepted.
  // The first failure ends the loop, which keeps the order and spares further waits of up to ten
  // seconds each.
  while (sent < Math.min(queue.length, SENT_AT_ONCE)) {
    const { payload, queuedAt } = queue[sent]!
    const delayedSec = Math.round((Date.now() - queuedAt) / 1000)
    if (!(await sendRadarReport({ ...payload, delayed: true, delayedSec }))) break
    sent++
  }
  return queue.slice(sent)
}

async function run(manual: boolean): Promise<RadarMeasurement> {
  const state = loadState()
  const result = await measure()
  const now = Date.now()
  // Compared with the state as loaded, before the new verdict takes the place of the old one.
  const reason = reportReason(state, result.verdictCode, manual, now)
  const waiting = state.queue.length
  let queue = await flushQueue(state.queue)
  const flushed = waiting - queue.length
  if (reason) {
    const payload = radarReport(result, reason)
    // While older reports still wait, the new one isn't tried but goes behind them, so that
    // reports arrive in order. Beyond 50 the oldest are dropped.
    if (queue.length > 0 || !(await sendRadarReport(payload)))
      queue = [...queue, { payload, queuedAt: now }].slice(-LONGEST_QUEUE)
  }
  // Saved after each measurement, reported or not. `lastHeartbeat` moves on with any reason, even
  // if the report was merely queued, so the half day starts again from there.
  saveState({
    lastVerdict: result.verdictCode,
    lastProbeAt: now,
    lastOperator: result.operator,
    lastReport: result.rawReport,
    history: appendRadarHistory(state.history, result),
    lastHeartbeat: reason ? now : state.lastHeartbeat,
    queue,
  })
  log.info('net', 'радар', { verdict: result.verdictCode, reason, queued: queue.length, flushed })
  return result
}

let running: Promise<RadarMeasurement> | undefined

function webRadarRun(manual: boolean): Promise<RadarMeasurement> {
  // A call during a run gets that run's result, and its own `manual` has no effect. The promise is
  // cleared after a failure too, or no later run could begin.
  running ??= run(manual).finally(() => (running = undefined))
  return running
}

/** Measures at once, also while the radar is switched off. */
export const webRadarProbe = (): Promise<RadarMeasurement> => webRadarRun(true)

export function webRadarStatus() {
  const { lastVerdict, lastProbeAt, lastOperator, lastReport, history, queue } = loadState()
  const enabled = useSettings.getState().radarEnabled
  return { enabled, lastVerdict, lastProbeAt, lastOperator, lastReport, history, account, queued: queue.length }
}

export function webRadarSetAccount(name: string): void {
  account = name
}

let started = false

/** Measures every half hour for as long as the setting is on. */
export function webRadarStart(): void {
  // A second call would add another timer and another listener to the settings.
  if (started) return
  started = true
  let timer: ReturnType<typeof setTimeout> | undefined
  const schedule = (ms: number) => {
    // Clearing first means that at most one timer is pending, even if the setting is switched on
    // and off quickly.
    clearTimeout(timer)
    timer = setTimeout(() => void measureAndGoOn(), ms)
  }
  const measureAndGoOn = async () => {
    try {
      await webRadarRun(false)
    } catch (error) {
      log.warn('net', 'radar: measuring failed', error)
    }
    // Read after the run, because the setting may have been switched off while measuring, when
    // there was no timer left to clear. The half hour counts from the end of a run, and a failed
    // run doesn't break the chain.
    if (useSettings.getState().radarEnabled) schedule(EVERY_MS)
  }
  const follow = (on: boolean) => (on ? schedule(FIRST_AFTER_MS) : clearTimeout(timer))
  follow(useSettings.getState().radarEnabled)
  // The listener hears of every change in the settings; without the comparison an unrelated one
  // would restart the wait of 15 seconds.
  useSettings.subscribe((now, before) => now.radarEnabled !== before.radarEnabled && follow(now.radarEnabled))
}

/*
 * Holds the rules and texts of the page's radar, without network or storage. A list of measured
 * targets becomes a verdict, the verdict with the device and the time becomes a readable text, and
 * that text becomes the body of the report to send. Whether to report at all is decided by
 * comparing the new verdict with the state of the last run, which the caller loads and saves.
 */
import { APP_VERSION } from '@/core/config'

/* What the network lets through: foreign sites too, or only those of an allow-list. */

export const RADAR_VERDICTS = {
  VPN_ACTIVE: 'VPN ВКЛЮЧЕН (выключи VPN для чистого замера)',
  BS_ON: 'БС ВКЛ (белый список включен, заграница мертва)',
  BS_OFF: 'БС ВЫКЛ (заграница открыта)',
  NO_NET: 'нет сети (нет радиосигнала/пакета)',
  STRANGE: 'странно (белый мёртв, заграница жива)',
}
type RadarVerdict = keyof typeof RADAR_VERDICTS

export interface RadarHit {
  ok: boolean
  ms?: number
  detail: string
}

export interface MeasuredTarget {
  /** Its first letter names the group. */
  label: string
  hit: RadarHit
}

export interface RadarDevice {
  who: string
  operator: string
  model: string
  isCellular: boolean
  isWifi: boolean
  isVpn: boolean
}

/**
 * The model is left out of the type because it is needed just for the text, and that is already in
 * `rawReport`.
 */
export interface RadarMeasurement extends Omit<RadarDevice, 'model'> {
  /** In Moscow. */
  timestamp: string
  verdictCode: RadarVerdict
  verdictLabel: string
  targets: MeasuredTarget[]
  rawReport: string
}

/**
 * What is kept between measurements. `lastHeartbeat` is the time of the last measurement that had
 * a reason to be reported, not of the last one made.
 */
export interface WebRadarState {
  lastVerdict: string
  lastOperator: string
  lastReport: string
  history: string
  lastProbeAt: number
  lastHeartbeat: number
  queue: { payload: Record<string, unknown>; queuedAt: number }[]
}

const HEARTBEAT_MS = 12 * 3_600_000
const HISTORY_LINES = 25
const LONGEST_USER = 30

/** Only the groups A, at home, and C, abroad, have a say. */
export function radarVerdict(targets: readonly MeasuredTarget[], vpn: boolean): RadarVerdict {
  // Tested first, since behind a VPN the reached sites say nothing about the network itself.
  if (vpn) return 'VPN_ACTIVE'
  // One answering target is enough for its group. The space in 'A ' keeps a label such as 'AB one'
  // from counting.
  const reached = (group: string) => targets.some(({ label, hit }) => hit.ok && label.startsWith(group))
  const abroad = reached('C ')
  // A alone gives BS_ON, A and C give BS_OFF, C alone gives STRANGE, neither gives NO_NET.
  if (reached('A ')) return abroad ? 'BS_OFF' : 'BS_ON'
  return abroad ? 'STRANGE' : 'NO_NET'
}

const MOSCOW = new Intl.DateTimeFormat('en-GB', {
  timeZone: 'Europe/Moscow',
  hourCycle: 'h23', // with `hour12: false` some engines begin the day at 24
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
})

export function moscowTime(at: number): string {
  // Taking the parts by name makes the result independent of the order and separators of the
  // locale. The separators all land under `literal`, which isn't read.
  const parts = Object.fromEntries(MOSCOW.formatToParts(at).map(({ type, value }) => [type, value]))
  return `${parts.year}-${parts.month}-${parts.day} ${parts.hour}:${parts.minute}:${parts.second}`
}

export function radarReportText(
  { who, operator, model, isWifi, isCellular, isVpn }: RadarDevice,
  targets: readonly MeasuredTarget[],
  verdictLabel: string,
  timestamp: string,
): string {
  // 'OK' is padded to the width of 'FAIL'. A hit of 120 ms reads `A one OK   120ms HTTPS ok`;
  // without a duration that piece is left out.
  const line = ({ label, hit: { ok, ms, detail } }: MeasuredTarget) =>
    `${label} ${ok ? 'OK  ' : 'FAIL'}${ms === undefined ? '' : ` ${ms}ms`} ${detail}`
  return [
    `📡 Tremzor Радар ${APP_VERSION} (Tremzor веб)`,
    `кто: ${who}`,
    `когда: ${timestamp} MSK`,
    `модель: ${model}`,
    `оператор: ${operator}`,
    `сеть: wifi=${isWifi} cell=${isCellular} vpn=${isVpn} web=true`,
    '',
    ...targets.map(line),
    '',
    `вердикт: ${verdictLabel}`,
  ].join('\n')
}

type RadarReason = 'manual' | 'first' | 'changed' | 'heartbeat'

/** Why a measurement is reported; null when it isn't. */
export function reportReason(
  { lastVerdict, lastHeartbeat }: Pick<WebRadarState, 'lastVerdict' | 'lastHeartbeat'>,
  verdict: string,
  manual: boolean,
  now: number,
): RadarReason | null {
  // The order decides which reason is named: a measurement by hand is 'manual' even if it is also
  // the first or has a new verdict.
  if (manual) return 'manual'
  if (!lastVerdict) return 'first'
  if (verdict !== lastVerdict) return 'changed'
  // At exactly twelve hours there is still no report; one millisecond later there is.
  return now - lastHeartbeat > HEARTBEAT_MS ? 'heartbeat' : null
}

export function appendRadarHistory(history: string, { timestamp, operator, verdictCode }: RadarMeasurement): string {
  // Relies on the form of moscowTime, with one space between date and time: '2026-01-02 00:05:00'
  // gives '00:05:00'.
  const line = `[${timestamp.split(' ')[1]}] ${operator} -> ${verdictCode}`
  // The newest line goes in front, so the cut drops the oldest. An empty history splits into one
  // empty string, which the filter removes.
  return [line, ...history.split('\n')]
    .filter((old) => old.trim())
    .slice(0, HISTORY_LINES)
    .join('\n')
}

/**
 * `at` is the moment of building, so a report that waits in the queue keeps the time of its
 * measurement and not that of its sending.
 */
export function radarReport(
  { who, verdictCode, rawReport }: RadarMeasurement,
  reason: RadarReason,
): Record<string, unknown> {
  const manual = reason === 'manual'
  return {
    v: 1,
    user: `radar-${who.replaceAll(/\s+/g, '_')}`.slice(0, LONGEST_USER),
    kind: 'radar',
    title: `Radar: ${verdictCode}${manual ? ' (manual)' : ''}`,
    manual,
    reason,
    at: new Date().toISOString(),
    app: { version: APP_VERSION, platform: 'web' },
    body: rawReport,
  }
}

import type { UpdateState } from '@/core/platform/bridgeTypes'

/** The failure that only the user can put right: the phone asks him. */
export const ALLOW_INSTALL =
  'Android просит разрешить установку из Tremzor. Включите переключатель и вернитесь – установка продолжится сама.'

/** An update as the user sees it. */
export interface UpdateView {
  phase: 'available' | 'downloading' | 'ready'
  /** Empty for a new version of the web page. */
  version: string
  percent: number
  /** A new version of the web page, not of the installed program. */
  web: boolean
}

const STATUSES: readonly unknown[] = ['idle', 'checking', 'available', 'downloading', 'ready', 'none', 'error']

export const clampPercent = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(100, Math.max(0, value)) : 0

/** What a shell reports; null for what is no state. */
export function readUpdateState(value: unknown): UpdateState | null {
  const { status, version, notes, percent, speed, message } = (value ?? {}) as Record<string, unknown>
  if (!STATUSES.includes(status)) return null
  const text = (given: unknown) => (typeof given === 'string' ? given : undefined)
  return {
    status: status as UpdateState['status'],
    version: text(version),
    notes: text(notes),
    percent: percent === undefined ? undefined : clampPercent(percent),
    speed: typeof speed === 'number' && Number.isFinite(speed) ? speed : undefined,
    message: text(message),
  }
}

/** A check in the background hides neither a failure nor a finished download. */
export const mergeUpdateState = (current: UpdateState, next: UpdateState): UpdateState =>
  next.status === 'checking' && (current.status === 'error' || current.status === 'ready') ? current : next

/** The version that is downloaded already, after the next state. */
export function nextReadyVersion(readyVer: string | null, { status, version }: UpdateState): string | null {
  if (status === 'ready') return version ?? ''
  return status === 'available' || status === 'downloading' || status === 'none' ? null : readyVer
}

export function toUpdateView(
  { status, version = '', percent }: UpdateState,
  readyVer: string | null,
  webUpdate: boolean,
): UpdateView | null {
  if (status === 'downloading') return { phase: status, version, percent: clampPercent(percent), web: false }
  if (status === 'ready') return { phase: status, version, percent: 100, web: false }
  if (status === 'available') return { phase: status, version, percent: 0, web: false }
  if (status === 'error' && readyVer !== null) return { phase: 'ready', version: readyVer, percent: 100, web: false }
  return webUpdate ? { phase: 'available', version: '', percent: 0, web: true } : null
}

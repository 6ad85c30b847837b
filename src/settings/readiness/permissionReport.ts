import { inspectAndroidCallPermissions } from '@/calls/sound/nativeCallAudio'
import { answerWithin } from '@/core/answerWithin'
import { onAppResume } from '@/core/platform/appResume'
import { detectPlatform, type PlatformKind } from '@/core/platform/detect'
import { nativePlugin } from '@/core/platform/nativeRuntime'
import { getBatteryOptimizationState, getCallDiagnostics } from '@/settings/android/keepAlive'

export type PermissionKey = 'notifications' | 'microphone' | 'camera' | 'battery'
const STATES = ['granted', 'denied', 'prompt', 'prompt-with-rationale'] as const
export type PermissionWord = (typeof STATES)[number] | 'unknown'

export interface PermissionRow {
  key: PermissionKey
  state: PermissionWord
}

/** What the device lets the program do. */
export interface PermissionReport {
  platform: PlatformKind
  rows: PermissionRow[]
}

interface NotificationsPlugin {
  checkPermissions(): Promise<{ display?: string }>
  requestPermissions(): Promise<{ display?: string }>
}
export const notificationsPlugin = () => nativePlugin<NotificationsPlugin>('LocalNotifications')

const PROBE_TIMEOUT_MS = 2500
const SETTLE_MS = 200

const normalizePermissionState = (value: unknown): PermissionWord =>
  STATES.find((state) => state === value) ?? 'unknown'

const within = <T>(probe: () => T | Promise<T>, fallback: T) => answerWithin(PROBE_TIMEOUT_MS, probe, fallback)

const queryPermission = (name: 'microphone' | 'camera'): Promise<PermissionWord> =>
  within(async () => normalizePermissionState((await navigator.permissions.query({ name })).state), 'unknown')

/** "unknown" when the device doesn't say so in time. */
export const microphonePermissionState = (): Promise<PermissionWord> =>
  detectPlatform() === 'android'
    ? within<PermissionWord>(async () => (await inspectAndroidCallPermissions()).microphone, 'unknown')
    : queryPermission('microphone')

function notificationPermissionState(): PermissionWord {
  if (typeof Notification === 'undefined') return 'unknown'
  return Notification.permission === 'default' ? 'prompt' : normalizePermissionState(Notification.permission)
}

/** Granted by the app's own word isn't enough: the system may have switched them off. */
function androidNotificationState(word: PermissionWord, enabled: unknown): PermissionWord {
  if (word !== 'granted' && word !== 'unknown') return word
  return typeof enabled === 'boolean' ? (enabled ? 'granted' : 'denied') : 'unknown'
}

/** Never fails, and takes three seconds at most. */
async function readPermissionReport(): Promise<PermissionReport> {
  const platform = detectPlatform()
  if (platform !== 'android') {
    const [microphone, camera] = await Promise.all([queryPermission('microphone'), queryPermission('camera')])
    return {
      platform,
      rows: [
        { key: 'notifications', state: notificationPermissionState() },
        { key: 'microphone', state: microphone },
        { key: 'camera', state: camera },
      ],
    }
  }
  const [calls, diagnostics, exempt, notifications] = await Promise.all([
    within<Record<'microphone' | 'camera', PermissionWord>>(inspectAndroidCallPermissions, {
      microphone: 'unknown',
      camera: 'unknown',
    }),
    within(getCallDiagnostics, null),
    within(getBatteryOptimizationState, null),
    within(async () => normalizePermissionState((await notificationsPlugin()?.checkPermissions())?.display), 'unknown'),
  ])
  return {
    platform,
    rows: [
      { key: 'notifications', state: androidNotificationState(notifications, diagnostics?.notificationsEnabled) },
      { key: 'microphone', state: calls.microphone },
      { key: 'camera', state: calls.camera },
      { key: 'battery', state: exempt === null ? 'unknown' : exempt ? 'granted' : 'prompt' },
    ],
  }
}

export const rowsNeedingAttention = ({ rows }: PermissionReport): PermissionRow[] =>
  rows.filter(({ state }) => state !== 'granted')

interface Watching {
  refresh(): void
  stop(): void
}

/** Reads the report now, and whenever the user may have changed something outside. */
export function watchReadiness(
  onReport: (report: PermissionReport) => void,
  read: () => Promise<PermissionReport> = readPermissionReport,
): Watching {
  let newest = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const refresh = () => {
    const mine = ++newest
    read().then(
      (report) => mine === newest && onReport(report),
      () => {}, // what was read before stays
    )
  }
  const soon = () => {
    if (document.visibilityState === 'hidden') return
    clearTimeout(timer)
    timer = setTimeout(refresh, SETTLE_MS)
  }
  window.addEventListener('focus', soon)
  document.addEventListener('visibilitychange', soon)
  const stopResume = onAppResume(refresh)
  refresh()
  return {
    refresh,
    stop() {
      newest = -1
      clearTimeout(timer)
      stopResume()
      window.removeEventListener('focus', soon)
      document.removeEventListener('visibilitychange', soon)
    },
  }
}

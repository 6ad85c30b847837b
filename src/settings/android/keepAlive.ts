import { answerWithin } from '@/core/answerWithin'
import type { IncomingCallNotice, NativeCallIntent } from '@/calls/ports'
import { log } from '@/core/log/logger'
import { isNativeAndroid, nativePlugin } from '@/core/platform/nativeRuntime'
import { wait } from '@/core/wait'

/* The Android app's service that keeps the connection alive, and what it knows of the phone. Elsewhere all is neutral. */

const ANSWER_LIMIT_MS = 5000

/** What the phone reports of calls, pushes and its own restrictions. Every field is outside input. */
export interface CallDiagnostics {
  notificationsEnabled?: boolean
  /** A call may show over the lock screen. */
  fullScreenIntent?: boolean
  callChannel?: string
  manufacturer?: string
  serviceRunning?: boolean
  lastPushAt?: number | null
  lastPushAgoMin?: number
  lastPushKind?: string
  standbyBucket?: number
  lastPushPriority?: number
  lastPushOriginalPriority?: number
  lastServiceError?: string
  lastServiceErrorAt?: number
}

interface MessageNotification {
  id: number
  title: string
  body: string
  peer: string
  ring: boolean
}

/** In device-independent pixels. */
export type ScreenInsets = Record<'top' | 'bottom' | 'left' | 'right', number>
export interface TelecomStatus {
  supported: boolean
  enabled: boolean
}

interface KeepAlivePlugin {
  isRunning(): Promise<{ running?: boolean }>
  start(): Promise<{ ok?: boolean } | undefined>
  stop(): Promise<unknown>
  noteXmpp(state: { online: boolean }): Promise<unknown>
  batteryOptimizationState(): Promise<{ ignoring?: boolean }>
  requestIgnoreBatteryOptimization(): Promise<unknown>
  screenInsets(): Promise<ScreenInsets>
  pushToken(): Promise<{ token?: string }>
  showIncomingCall(call: { sid: string; from: string; name: string; video: boolean }): Promise<unknown>
  hideIncomingCall(): Promise<unknown>
  showMessageNotification(message: MessageNotification): Promise<unknown>
  hideMessageNotification(message: { id: number }): Promise<unknown>
  appCovered(): Promise<{ covered?: boolean }>
  takeOpenChat(): Promise<{ peer?: string }>
  takeCallAction(): Promise<Partial<NativeCallIntent>>
  lastCrash(): Promise<{ text?: string }>
  lockscreenState(): Promise<{ overLockscreen?: boolean }>
  exitLockscreen(): Promise<unknown>
  setCallSound(sound: { asset: string }): Promise<unknown>
  callDiagnostics(): Promise<CallDiagnostics>
  openFullScreenIntentSettings(): Promise<unknown>
  openAutostartSettings(): Promise<unknown>
  telecomStatus(): Promise<Partial<TelecomStatus>>
  setTelecomEnabled(state: { enabled: boolean }): Promise<Partial<TelecomStatus>>
}

const onAnyApp = () => nativePlugin<KeepAlivePlugin>('KeepAlive')
const plugin = () => (isNativeAndroid() ? onAnyApp() : undefined)

/** Does something on the phone; a failure is only logged, and a phone that never answers keeps nobody waiting. */
async function tell(failure: string, act: () => Promise<unknown> | undefined, category = 'app'): Promise<void> {
  try {
    await Promise.race([act(), wait(ANSWER_LIMIT_MS)])
  } catch (error) {
    if (failure) log.warn(category, failure, error)
  }
}

/** Asks the phone; a failure, or silence, gives the fallback. */
function ask<T>(failure: string, question: () => Promise<T> | undefined, fallback: T, category = 'app'): Promise<T> {
  const answer = async () => {
    try {
      return (await question()) ?? fallback
    } catch (error) {
      if (failure) log.warn(category, failure, error)
      return fallback
    }
  }
  return answerWithin(ANSWER_LIMIT_MS, answer, fallback)
}

let starting: Promise<void> | undefined

/** Starts the service that holds the connection while the app is in the background. */
export function ensureAndroidKeepAlive(): Promise<void> {
  const phone = plugin()
  if (!phone) return Promise.resolve()
  starting ??= tell('KeepAlive start failed', async () => {
    if ((await phone.isRunning()).running) return
    if ((await phone.start())?.ok === false) throw new Error('Служба связи не запущена')
    log.info('app', 'android KeepAlive FGS started')
  }).finally(() => (starting = undefined))
  return starting
}

export const stopAndroidKeepAlive = (): Promise<void> => tell('KeepAlive stop failed', () => plugin()?.stop())

let pulses = Promise.resolve()

/** One after the other: the service must learn the last state last. */
export function noteXmppAlive(online: boolean): void {
  const phone = plugin()
  if (phone) pulses = pulses.then(() => tell('пульс XMPP не дошёл до службы', () => phone.noteXmpp({ online })))
}

/** Whether the phone's battery saver leaves the app alone; null when that isn't known. */
export const getBatteryOptimizationState = (): Promise<boolean | null> =>
  ask<boolean | null>(
    'battery state failed',
    () =>
      plugin()
        ?.batteryOptimizationState()
        .then(({ ignoring }) => ignoring ?? null),
    null,
  )

export const requestIgnoreBatteryOptimization = (): Promise<void> =>
  tell('battery request failed', () => onAnyApp()?.requestIgnoreBatteryOptimization())

export const getScreenInsets = (): Promise<ScreenInsets | null> =>
  ask<ScreenInsets | null>('', () => plugin()?.screenInsets(), null)

export const getPushToken = (): Promise<{ token?: string } | null> =>
  ask<{ token?: string } | null>('push token failed', () => plugin()?.pushToken(), null)

export const nativeIncomingCall = ({ sid, from, fromName, video }: IncomingCallNotice): Promise<void> =>
  tell('incoming call notify failed', () => plugin()?.showIncomingCall({ sid, from, name: fromName, video }))

export const nativeHideIncomingCall = (): Promise<void> => tell('', () => plugin()?.hideIncomingCall())

/** Rejects when the phone refuses it. */
export async function nativeIncomingMessage(message: MessageNotification): Promise<void> {
  await plugin()?.showMessageNotification(message)
}

export const nativeHideMessage = (id: number): Promise<void> =>
  tell('', () => plugin()?.hideMessageNotification({ id }))

/** Whether another window lies over the app. Without an answer it does: a notification too many is better. */
export async function appCovered(): Promise<boolean> {
  const phone = plugin()
  if (!phone) return false
  return answerWithin(ANSWER_LIMIT_MS, async () => (await phone.appCovered()).covered ?? false, true)
}

/** The chat whose notification was pressed before the program was there; empty when there is none. */
export const takeOpenChat = async (): Promise<string> =>
  (await ask<{ peer?: string }>('', () => plugin()?.takeOpenChat(), {})).peer ?? ''

export async function takeCallIntentFull(): Promise<NativeCallIntent> {
  const { action, sid, from, video } = await ask<Partial<NativeCallIntent>>('', () => plugin()?.takeCallAction(), {})
  return { action: action ?? '', sid: sid ?? '', from: from ?? '', video: video === true }
}

/** Why the app died the last time, as the phone recorded it. */
export const getLastCrash = async (): Promise<string> =>
  (await ask<{ text?: string }>('', () => plugin()?.lastCrash(), {})).text ?? ''

export const isOverLockscreen = async (): Promise<boolean> =>
  (await ask<{ overLockscreen?: boolean }>('', () => plugin()?.lockscreenState(), {})).overLockscreen === true

export const exitLockscreen = (): Promise<void> => tell('', () => plugin()?.exitLockscreen())

/** The phone rings by itself while the program sleeps. */
export async function setAndroidCallSound(file: string): Promise<void> {
  const phone = onAnyApp()
  if (!phone) return
  await tell('не передали мелодию звонка', async () => {
    await phone.setCallSound({ asset: `public/${file}` })
    log.info('app', 'мелодия звонка передана в Android', { file })
  })
}

export const getCallDiagnostics = (): Promise<CallDiagnostics | null> =>
  ask<CallDiagnostics | null>('диагностика звонка не вышла', () => onAnyApp()?.callDiagnostics(), null)

export const openCallPermissionSettings = (): Promise<void> =>
  tell('не открыли настройки звонка', () => onAnyApp()?.openFullScreenIntentSettings())

export const openAutostartSettings = (): Promise<void> =>
  tell('не открыли автозапуск', () => plugin()?.openAutostartSettings())

const telecomOf = ({ supported, enabled }: Partial<TelecomStatus>): TelecomStatus => ({
  supported: supported === true,
  enabled: enabled === true,
})

/** Whether the phone treats calls like those of its own. */
export const telecomStatus = async (): Promise<TelecomStatus> =>
  telecomOf(await ask<Partial<TelecomStatus>>('telecomStatus недоступен', () => plugin()?.telecomStatus(), {}, 'call'))

/** Rejects when the phone refuses. */
export async function setTelecomEnabled(enabled: boolean): Promise<TelecomStatus> {
  const status = telecomOf((await plugin()?.setTelecomEnabled({ enabled })) ?? {})
  log.info('call', 'системный режим звонков', { enabled: status.enabled })
  return status
}

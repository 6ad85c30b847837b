import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { isNativeAndroid, nativePlugin } from '@/core/platform/nativeRuntime'
import { getPushToken } from '@/settings/android/keepAlive'
import { sendGatewayRegistration } from '@/settings/push/gatewayRegistration'
import {
  beginPushAgain,
  checkCurrentPush,
  clearPushRetry,
  currentPushContext,
  isCurrentPush,
  notePushFailure,
  type PushContext,
  pushFacts,
  schedulePushRetry,
} from '@/settings/push/pushContext'
import { type PushResult, registerAndEnable } from '@/settings/push/serverPush'
import { setupWebPush } from '@/settings/push/webPush'

interface PushPlugin {
  requestPermissions(): Promise<{ receive?: string }>
  register(): Promise<unknown>
  addListener(event: string, listener: (value: { value?: string }) => void): Promise<{ remove(): Promise<unknown> }>
}

beginPushAgain.connect(() => void initPush())

/** Whose registration the phone's own push service was asked for. */
let asking: PushContext | null = null
let listening: Promise<void> | undefined

async function addListeners(plugin: PushPlugin): Promise<void> {
  const added: { remove(): Promise<unknown> }[] = []
  const on = async (event: string, listener: (value: { value?: string }) => void) =>
    void added.push(await plugin.addListener(event, listener))
  try {
    await on('registration', ({ value }) => {
      if (!value) return
      pushFacts.token = value
      if (asking && isCurrentPush(asking)) void registerNativeToken(asking, value)
    })
    await on('registrationError', () => {
      if (!asking) return
      asking.initialized = false
      notePushFailure(asking, 'Не удалось получить адрес уведомлений')
    })
    await on('pushNotificationReceived', () => log.info('push', 'push received'))
  } catch (error) {
    for (const subscription of added) void subscription.remove().catch(() => {})
    throw error
  }
}

function setupNativePushListeners(plugin: PushPlugin): Promise<void> {
  listening ??= addListeners(plugin).catch((error: unknown) => {
    listening = undefined
    throw error
  })
  return listening
}

async function nativeLoop(context: PushContext): Promise<void> {
  clearPushRetry(context)
  while (isCurrentPush(context)) {
    const token = context.nativeToken!
    const isNewest = () => context.nativeToken === token
    try {
      await registerAndEnable(context, { token })
      if (isNewest()) return
    } catch (error) {
      if (!isNewest()) continue
      context.initialized = false
      return notePushFailure(context, errorText(error))
    }
  }
}

/** A newer token that comes meanwhile is registered in the end. */
function registerNativeToken(context: PushContext, token: string): Promise<void> {
  if (context.initialized && context.nativeToken === token) return Promise.resolve()
  context.nativeToken = token
  context.nativeRun ??= nativeLoop(context).finally(() => (context.nativeRun = undefined))
  return context.nativeRun
}

async function begin(context: PushContext): Promise<void> {
  if (__WEB_SHELL__) return setupWebPush(context)
  const plugin = isNativeAndroid() ? nativePlugin<PushPlugin>('PushNotifications') : undefined
  if (!plugin) return
  asking = context
  await setupNativePushListeners(plugin)
  if (pushFacts.token) return registerNativeToken(context, pushFacts.token)
  if ((await plugin.requestPermissions()).receive !== 'granted') {
    pushFacts.lastError = 'нет разрешения на уведомления'
    return clearPushRetry(context)
  }
  await plugin.register()
  if (!pushFacts.token && !context.nativeRun && !context.initialized) schedulePushRetry(context)
}

/** Settles once the phone's newest address is registered, or wasn't. */
export const nativeRegistration = (): Promise<void> => currentPushContext()?.nativeRun ?? Promise.resolve()

/** Has this device woken for messages. Each time that the session comes online; once per connection. */
export function initPush(): Promise<void> {
  const context = currentPushContext()
  if (!context || context.initialized || context.retired) return Promise.resolve()
  context.run ??= begin(context)
    .catch((error: unknown) => notePushFailure(context, errorText(error)))
    .finally(() => (context.run = undefined))
  return context.run
}

/** The check in the settings: tells the gateway again where this device is. The server isn't asked for pushes yet. */
export async function registerTokenWithGateway(): Promise<PushResult> {
  const context = currentPushContext()
  if (!context) return { ok: false, error: 'нет соединения' }
  try {
    if (__WEB_SHELL__) {
      await setupWebPush(context)
      checkCurrentPush(context)
      if (pushFacts.gatewayAck) return { ok: true }
      return { ok: false, error: pushFacts.lastError ?? 'Шлюз ещё не подтвердил регистрацию' }
    }
    pushFacts.token ||= (await getPushToken())?.token ?? ''
    if (!pushFacts.token) return { ok: false, error: 'нет адреса для уведомлений' }
    await context.nativeRun
    clearPushRetry(context)
    await sendGatewayRegistration(context, { token: pushFacts.token })
    return { ok: true }
  } catch (error) {
    const text = errorText(error)
    notePushFailure(context, text)
    return { ok: false, error: text }
  }
}

interface PushState {
  supported: boolean
  token: string
  node: string
  serverSupports: boolean | null
  gatewayJid: string
  gatewayAck: boolean
  serverEnabled: boolean
  /** Until the next try; null when none is planned. */
  retryInMs: number | null
  error: string | null
}

export function getPushState(): PushState {
  const context = currentPushContext()
  const { token, serverSupports, gatewayAck, lastError } = pushFacts
  return {
    supported: __WEB_SHELL__ || isNativeAndroid(),
    token,
    node: context?.node ?? '',
    serverSupports,
    gatewayJid: context?.gateway ?? '',
    gatewayAck,
    serverEnabled: context?.initialized ?? false,
    retryInMs: context?.retryAt === undefined ? null : Math.max(0, context.retryAt - Date.now()),
    error: lastError,
  }
}

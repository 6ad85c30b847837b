/*
 * Gets a push subscription from the browser, checks its address and hands it with its keys to
 * registerAndEnable, which tells the gateway and then the account's server. setupWebPush clears
 * what the last attempt left in the shared pushFacts and runs setUp; the outcome ends up in
 * pushFacts.lastError, either as a returned text or as a caught error. webPushDiagnostics later
 * reads the same facts, together with the state of the browser, and turns them into lines for the
 * user.
 */
import { PUSH_HOSTS, PUSH_SERVER_KEY } from '@/core/deployment'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { isIos, isStandalone } from '@/settings/install/installPlace'
import {
  beginPushAgain,
  cancelAwaitedAck,
  checkCurrentPush,
  type PushContext,
  pushFacts,
} from '@/settings/push/pushContext'
import { registerAndEnable } from '@/settings/push/serverPush'
import { initWebServiceWorker } from '@/settings/updates/webUpdate'
import { ensureNotifyPermission } from '@/xmpp/notify/desktopNotification'

const LONGEST_ENDPOINT = 8192

/**
 * An entry `*.push.test` is cut to `.push.test`, so it admits `a.push.test` but neither
 * `push.test` itself nor `badpush.test`.
 */
const isPushHost = (host: string) =>
  PUSH_HOSTS.some((known) => (known.startsWith('*.') ? host.endsWith(known.slice(1)) : host === known))

/** The gateway posts to this address, so only those of known push services will do. */
export function isAllowedPushEndpoint(endpoint: string): boolean {
  // These look at the raw text, because the URL parser would quietly drop tabs and line breaks and
  // read a backslash as a slash.
  if (endpoint.length > LONGEST_ENDPOINT || !/^https:\/\//i.test(endpoint) || /[\p{Cc} \\]/u.test(endpoint))
    return false
  if (!URL.canParse(endpoint) || endpoint.includes('#')) return false
  const { protocol, username, password, port, hostname } = new URL(endpoint)
  // The parser leaves `port` empty for 443, the default of https, so a port that is still there is
  // a different one.
  if (protocol !== 'https:' || username || password || port || !isPushHost(hostname)) return false
  const written = endpoint.slice('https://'.length).split(/[/?#]/, 1)[0]!.toLowerCase()
  return written === hostname || written === `${hostname}:443`
}

const canPush = () => 'serviceWorker' in navigator && 'PushManager' in window

/**
 * The key is in the URL-safe alphabet, which atob doesn't know, so two letters are swapped back.
 * Missing padding is no trouble to atob.
 */
const bytesOfKey = (key: string) =>
  Uint8Array.from(atob(key.replaceAll('-', '+').replaceAll('_', '/')), (letter) => letter.charCodeAt(0))

async function subscription(): Promise<PushSubscriptionJSON> {
  // Without a worker nothing would ever be ready.
  if (!(await navigator.serviceWorker.getRegistration())) throw new Error('браузер не запустил служебный обработчик')
  const { pushManager } = await navigator.serviceWorker.ready
  const found =
    (await pushManager.getSubscription()) ??
    (await pushManager.subscribe({ userVisibleOnly: true, applicationServerKey: bytesOfKey(PUSH_SERVER_KEY) }))
  return found.toJSON()
}

let permissionFollowed = false

/** The browser's question may stay open for long, and its own menu allows notifications at any time. */
async function followPermission(): Promise<void> {
  if (permissionFollowed) return
  // Set before the await, so that two calls in a row can't both add a listener.
  permissionFollowed = true
  const permission = await navigator.permissions.query({ name: 'notifications' })
  permission.addEventListener('change', () => permission.state === 'granted' && beginPushAgain())
}

/**
 * Foreseen obstacles come back as a text and don't reject; failures on the way are thrown. Null
 * means that pushes are set up.
 */
async function setUp(context: PushContext): Promise<string | null> {
  if (!PUSH_SERVER_KEY) return 'сервер не настроен для Web Push'
  if (!canPush()) return 'браузер не умеет Web Push'
  if (!(await ensureNotifyPermission())) {
    followPermission().catch(() => {}) // the next connection looks again
    log.warn('push', 'web permission denied', { permission: Notification.permission, standalone: isStandalone() })
    return 'нет разрешения на уведомления'
  }
  // The question may have stayed open across a new sign-in, so the context is checked again here,
  // and once more after subscribing, before anything is registered in its name.
  checkCurrentPush(context)
  await initWebServiceWorker()
  // The default for `keys` turns a subscription without them into the text below instead of a
  // TypeError.
  const { endpoint, keys: { p256dh, auth } = {} } = await subscription()
  checkCurrentPush(context)
  if (!endpoint || !p256dh || !auth) return 'подписка без ключей'
  if (!isAllowedPushEndpoint(endpoint)) return 'Этот браузер пока не поддерживает защищённые уведомления'
  pushFacts.token = endpoint
  await registerAndEnable(context, { token: endpoint, platform: 'webpush', p256dh, auth })
  return null
}

/** The web page's own way to pushes. */
export async function setupWebPush(context: PushContext): Promise<void> {
  cancelAwaitedAck('Регистрация заменена новым входом или запросом')
  // With the old confirmation gone, enableServerPush can't go ahead on the strength of an earlier
  // address.
  pushFacts.gatewayAck = context.initialized = false
  pushFacts.lastError = null
  try {
    pushFacts.lastError = await setUp(context)
  } catch (error) {
    pushFacts.lastError = errorText(error)
    throw error
  }
}

const PERMISSIONS: Record<NotificationPermission, string> = {
  granted: 'выдано',
  denied: 'ЗАПРЕЩЕНО – снять можно только удалив и добавив ярлык заново',
  default: 'НЕ СПРАШИВАЛИ – нажмите «Включить уведомления»',
}

async function workerLines(): Promise<string[]> {
  try {
    // Asks for the registration and not for `ready`, which would never settle without a worker and
    // would leave the diagnostics hanging.
    const registration = await navigator.serviceWorker.getRegistration()
    const found = await registration?.pushManager.getSubscription()
    const host = found && (URL.canParse(found.endpoint) ? new URL(found.endpoint).hostname : '?')
    return [
      `служебный обработчик: ${registration ? 'есть' : 'НЕТ'}`,
      `подписка: ${found ? 'есть' : 'НЕТ'}`,
      ...(host ? [`адрес подписки: ${host}`] : []),
    ]
  } catch (error) {
    return [`обработчик: ошибка ${errorText(error)}`]
  }
}

/** Why the browser gets no pushes, line by line. */
export async function webPushDiagnostics(): Promise<string> {
  const started = isStandalone()
    ? 'да'
    : 'НЕТ – откройте с ярлыка на домашнем экране, из вкладки уведомления не работают'
  const lines = isIos() ? [`запущено как приложение: ${started}`] : []
  // `typeof` works even where the name is not defined at all; reading it directly would throw.
  if (typeof Notification === 'undefined') return [...lines, 'уведомления: браузер их не поддерживает'].join('\n')
  lines.push(`разрешение: ${PERMISSIONS[Notification.permission]}`, ...(await workerLines()))
  lines.push(`шлюз подтвердил адрес: ${pushFacts.gatewayAck ? 'да' : 'НЕТ'}`)
  if (pushFacts.lastError) lines.push(`последняя ошибка: ${pushFacts.lastError}`)
  return lines.join('\n')
}

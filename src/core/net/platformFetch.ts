import { TELEGRAM_DOMAIN } from '@/core/deployment'
import { errorText } from '@/core/errorText'
import { browserFetchWithTimeout } from '@/core/net/browserFetch'
import { isAllowedFetchUrl } from '@/core/net/fetchPolicy'
import { nativeHttpFetch } from '@/core/net/nativeFetch'
import type { FetchProgress } from '@/core/net/readBody'
import { platformBridge, type FetchRequest, type FetchResult, type PlatformBridge } from '@/core/platform/bridgeTypes'
import type { PlatformKind } from '@/core/platform/detect'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'

const isDesktopShell = (bridge?: PlatformBridge) => ['win32', 'darwin', 'linux'].includes(bridge?.platform ?? '')

function failureText(url: string, error: unknown): string {
  const message = errorText(error)
  if (!/failed to fetch|NetworkError|CORS|Load failed/i.test(message)) return message
  const host = URL.canParse(url) ? new URL(url).hostname : ''
  if (host === TELEGRAM_DOMAIN || host.endsWith(`.${TELEGRAM_DOMAIN}`))
    return 'Telegram API недоступен из этой оболочки (CORS или сеть). На вебе нужен VPN, либо поставьте пак Windows или Android.'
  return `Браузер не пустил запрос к ${host || 'серверу'}: ${message}. Это CORS либо обрыв сети.`
}

/** Fetches an address that came from outside by the best way this shell has. Never raises. */
export async function platformNetFetch(request: FetchRequest, onProgress?: FetchProgress): Promise<FetchResult> {
  const url = request.url.trim()
  if (!url) return { ok: false, error: 'пустой URL' }
  if (!isAllowedFetchUrl(url)) return { ok: false, error: 'URL not allowed' }
  const bridge = platformBridge()
  try {
    if (isDesktopShell(bridge) && bridge?.netFetch) return await bridge.netFetch(request)
    if (isNativeAndroid()) return await nativeHttpFetch({ ...request, url }, onProgress)
    return await browserFetchWithTimeout({ ...request, url }, onProgress)
  } catch (error) {
    return { ok: false, error: failureText(url, error) }
  }
}

/** How this page fetches, to explain a failure. */
export function fetchShell(): { shell: PlatformKind; hasBridge: boolean; origin: string } {
  const bridge = platformBridge()
  const origin = location.origin || location.protocol || '?'
  if (isDesktopShell(bridge)) return { shell: 'desktop', hasBridge: typeof bridge?.netFetch === 'function', origin }
  const android = bridge?.platform === 'android' || isNativeAndroid()
  return { shell: android ? 'android' : 'web', hasBridge: android, origin }
}

import { DEFAULT_TURN_HOST, DEFAULT_XMPP_DOMAIN, DENIED_TELEGRAM_BOT, LEGACY_HOST } from '@/core/deployment'
import { jidDomain, normalizeHost } from '@/core/jid'
import { recordOf } from '@/core/json'
import { parseItem } from '@/core/storedItem'

/** The version that the program reports where no shell tells its own. */
export const APP_VERSION = '0.6.55'
/** The same for the Android app, which counts its builds. */
export const ANDROID_VERSION_CODE = 154

const filled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

export function isLegacyHost(host: string): boolean {
  const name = normalizeHost(host)
  return name === LEGACY_HOST || name.endsWith(`.${LEGACY_HOST}`)
}

export function isLegacyAccount(user: string, domain: string): boolean {
  return isLegacyHost(domain) || isLegacyHost(jidDomain(user) ?? '')
}

/** Relays on the retired host that the space's own domain may still announce. */
export function isLegacyIceHost(domain: string, host: string): boolean {
  return normalizeHost(domain) === DEFAULT_XMPP_DOMAIN && isLegacyHost(host)
}

export function pickDomain(...candidates: unknown[]): string {
  return candidates.find(filled)?.trim() ?? DEFAULT_XMPP_DOMAIN
}

export function pickTurnHost(...candidates: unknown[]): string {
  return candidates.find((host): host is string => filled(host) && !isLegacyHost(host))?.trim() ?? DEFAULT_TURN_HOST
}

export const emptyAccount = () => ({ user: '', password: '', domain: DEFAULT_XMPP_DOMAIN })

/** None for what no socket can open. */
function urlHost(url: string): string | undefined {
  try {
    const { protocol, host } = new URL(url.replace(/^ws/, 'http'))
    return /^https?:$/.test(protocol) && !url.includes('#') ? host : undefined
  } catch {
    return undefined
  }
}

const isLegacyWebsocket = (url: string) => /^wss?:/i.test(url) && isLegacyHost(new URL(url).hostname)

/** The WebSocket address of a domain: a configured one counts only when it names another host (or a port). */
export function websocketUrlFor(domain: string, configuredUrl?: string): string {
  const name = domain.trim()
  let configured = (configuredUrl ?? '').trim()
  if (normalizeHost(name) === DEFAULT_XMPP_DOMAIN && URL.canParse(configured) && isLegacyWebsocket(configured))
    configured = ''
  const host = configured && urlHost(configured)
  if (host && name && host !== name) return configured
  return name && `wss://${name}/xmpp-websocket`
}

/**
 * The configured address to use when someone signs in. A stored address that is just the standard one of the
 * stored domain isn't a choice of the user's: kept, it would send the next domain's password to the former server.
 */
export function chosenWebsocketUrl(stored: { xmppDomain?: string; xmppWsUrl?: string }): string {
  const url = (stored.xmppWsUrl ?? '').trim()
  return url === websocketUrlFor(pickDomain(stored.xmppDomain)) ? '' : url
}

/** An empty text for a token that can't be used: not a text, blank, or that of the one denied bot. */
export function cleanTelegramBotToken(value: unknown): string {
  if (typeof value !== 'string') return ''
  const token = value.trim()
  return token.split(':', 1)[0]!.trim() === DENIED_TELEGRAM_BOT ? '' : token
}

/** Read before the settings store exists, and never again: later changes don't reach `appConfig`. */
const stored = recordOf(recordOf(parseItem('tremzorchat-settings')).state)

export const appConfig = {
  appName: 'Tremzor',
  domain: pickDomain(stored.xmppDomain),
  websocketUrl: typeof stored.xmppWsUrl === 'string' ? stored.xmppWsUrl : '',
  turn: { host: pickTurnHost(stored.turnHost), port: 3478, turnsPort: 5349 },
} as const

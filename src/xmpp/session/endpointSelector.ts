import { DEFAULT_XMPP_DOMAIN, UPDATE_HOST } from '@/core/deployment'
import { jidDomain, normalizeHost } from '@/core/jid'

export const MANAGED_ENDPOINTS_ENABLED = true
export const PRIMARY_XMPP_ENDPOINT = `wss://${DEFAULT_XMPP_DOMAIN}/xmpp-websocket`
export const SECONDARY_XMPP_ENDPOINT = `wss://${UPDATE_HOST}/xmpp-websocket`

/** Where one session connects. The two managed endpoints alternate when one can't be reached. */
export interface EndpointAttempt {
  service: string
  managed: boolean
}

const isServiceDomain = (domain: string): boolean => normalizeHost(domain) === DEFAULT_XMPP_DOMAIN

/** The managed endpoint that a URL names exactly; null for every other address. */
export function normalizeManagedEndpoint(url: string): string | null {
  if (!URL.canParse(url)) return null
  const { protocol, host, username, password, pathname, search, hash } = new URL(url)
  if (protocol !== 'wss:' || username || password || search || hash || pathname !== '/xmpp-websocket') return null
  const name = normalizeHost(host)
  if (name === DEFAULT_XMPP_DOMAIN) return PRIMARY_XMPP_ENDPOINT
  return name === UPDATE_HOST ? SECONDARY_XMPP_ENDPOINT : null
}

/** Remembers which endpoint an account uses next. */
export function createEndpointSelector() {
  let state: { scope: string; service: string; active: EndpointAttempt | null } | null = null

  return {
    begin(account: string, domain: string, url: string, enabled: boolean): EndpointAttempt {
      const ours = enabled && isServiceDomain(domain) && jidDomain(account) === DEFAULT_XMPP_DOMAIN
      const endpoint = ours ? normalizeManagedEndpoint(url) : null
      if (!endpoint) {
        state = null
        return { service: url, managed: false }
      }
      const scope = `${account.toLowerCase()}\0${endpoint}`
      const service = state?.scope === scope ? state.service : endpoint
      const active = { service, managed: true }
      state = { scope, service, active }
      return active
    },

    /** The transport failed. True when the next attempt goes to the other endpoint. */
    failed(attempt: EndpointAttempt): boolean {
      if (!state || state.active !== attempt) return false
      state.service = state.service === PRIMARY_XMPP_ENDPOINT ? SECONDARY_XMPP_ENDPOINT : PRIMARY_XMPP_ENDPOINT
      state.active = null
      return true
    },

    reset(): void {
      state = null
    },
  }
}

export const endpointSelector = createEndpointSelector()

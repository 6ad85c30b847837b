import { useSession } from '@/core/session/sessionStore'
import type { XmppClient } from '@/xmpp/client/createXmppClient'

/** The last login, for reconnects. Its password lives only here, in memory. */
export interface LastLogin {
  user: string
  password: string
  domain: string
  /**
   * The server address of the sign-in: a reconnect must not send the password to one that was typed into the settings
   * later.
   */
  url: string
  /** False until the server accepted the password for the first time. */
  verified?: boolean
}

const FIRST_RECONNECT_MS = 2000
const LONGEST_RECONNECT_MS = 60_000
const RECONNECT_SPREAD_MS = 1500

let client: XmppClient | null = null
let localJid: string | null = null
let domain: string | null = null
let lastLogin: LastLogin | null = null
let intentionalStop = false
let reconnectTimer: ReturnType<typeof setTimeout> | undefined
let reconnectAttempts = 0
let hurryUntil = 0

/**
 * The client of the running session, none between sessions. Take it at the moment of sending; whoever waits asks
 * `captureSession` before.
 */
export const getXmpp = (): XmppClient | null => client
export function setXmpp(next: XmppClient | null): void {
  client = next
}

/** The client, for what can't be done without one: between sessions it throws. */
export function connectedClient(): XmppClient {
  if (!client) throw new Error('Not connected')
  return client
}

/** The full JID that the server bound; none until the session is online. */
export const getLocalJid = (): string | null => localJid
export function setLocalJid(jid: string | null): void {
  localJid = jid
}

export const getDomain = (): string | null => domain
export function setDomain(next: string): void {
  domain = next
}

export const getLastLogin = (): LastLogin | null => lastLogin
export function setLastLogin(login: LastLogin | null): void {
  lastLogin = login
}

/** True once the user or the server ended the session for good: nothing reconnects. */
export const isIntentionalStop = (): boolean => intentionalStop
export function setIntentionalStop(stop: boolean): void {
  intentionalStop = stop
  if (stop) clearReconnectTimer()
}

/** Clients with an encrypted connection, the only ones that may send a message without end-to-end encryption. */
export const secureTransportClients = new WeakSet<XmppClient>()

export const mayReconnect = (): boolean => !intentionalStop && lastLogin !== null

export function clearReconnectTimer(): void {
  clearTimeout(reconnectTimer)
  reconnectTimer = undefined
}

export function resetReconnectAttempts(): void {
  reconnectAttempts = 0
}

/** Until that time the pauses between reconnects stay short: the user's place in a call is only kept so long. */
export function hurryReconnects(until: number): void {
  hurryUntil = until
}

/** Arms the one reconnect timer, which keeps trying with growing waits until a session is online. */
export function scheduleReconnect(reconnect: (login: LastLogin) => Promise<unknown>): void {
  if (!mayReconnect() || reconnectTimer !== undefined) return
  const growth = Date.now() < hurryUntil ? 0 : Math.min(reconnectAttempts++, 5)
  const wait = Math.min(LONGEST_RECONNECT_MS, FIRST_RECONNECT_MS * 2 ** growth)
  reconnectTimer = setTimeout(
    () => {
      reconnectTimer = undefined
      if (!mayReconnect() || !lastLogin || useSession.getState().conn === 'online') return
      reconnect(lastLogin).catch(() => scheduleReconnect(reconnect))
    },
    wait + Math.floor(Math.random() * RECONNECT_SPREAD_MS),
  )
}

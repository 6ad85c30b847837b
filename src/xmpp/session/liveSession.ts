import { log } from '@/core/log/logger'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp, mayReconnect } from '@/xmpp/client/sessionRuntime'
import type { StartupBuffer } from '@/xmpp/archive/startupBuffer'
import type { LinkDevice } from '@/xmpp/ports'
import { type EndpointAttempt, endpointSelector } from '@/xmpp/session/endpointSelector'

let sessionGeneration = 0

/** Makes every earlier session stale. */
export const nextSessionGeneration = (): number => ++sessionGeneration
export const isLatestGeneration = (generation: number): boolean => generation === sessionGeneration

/** Whether no later session was opened since, and nobody ended this one for good. */
export const isGenerationCurrent = (generation: number): boolean => isLatestGeneration(generation) && mayReconnect()

/** One opened session, from its client's creation on. */
export interface LiveSession {
  readonly generation: number
  readonly client: XmppClient
  readonly attempt: EndpointAttempt
  readonly startupBuffer: StartupBuffer
  /** The WebSocket stream opened, so the endpoint is reachable. */
  streamOpened: boolean
  /** The server refused the login or ended the stream: the endpoint itself works. */
  refused: boolean
  online: boolean
  /** Whether the keys were loaded when the archive was last read. */
  encryptionReady: boolean
  /** Loads the roster, or waits for the load that runs; set when the session comes online. */
  ensureRoster?: () => Promise<boolean>
  linkDevice?: Promise<LinkDevice | null>
}

export const isCurrentSession = ({ generation, client }: LiveSession): boolean =>
  isGenerationCurrent(generation) && getXmpp() === client

/**
 * Whether the session is no longer the current one. Asked first by every handler, and after every wait. The event's
 * name only shows in the log.
 */
export function isStaleEvent(session: LiveSession, event: string): boolean {
  if (isCurrentSession(session)) return false
  log.warn('xmpp', 'событие от старого подключения – пропускаем', {
    event,
    gen: session.generation,
    current: sessionGeneration,
  })
  return true
}

/** Lets the next attempt use the other managed endpoint when this one can't be reached or stopped answering. */
export function noteTransportFailure(session: LiveSession, reason: 'pre-stream-transport' | 'ping-timeout'): void {
  if (session.refused || (reason === 'pre-stream-transport' && session.streamOpened)) return
  if (endpointSelector.failed(session.attempt)) {
    log.warn('xmpp', 'transport unavailable – next bounded reconnect uses alternate first-party route', { reason })
  }
}

import { toHex } from '@/core/bytes'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'
import { port } from '@/core/ports'
import { setFields } from '@/core/setFields'
import { readItem, writeItem } from '@/core/storedItem'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'

/** One registration for pushes: of one account over one connection. A reconnect begins the next one. */
export interface PushContext {
  /** Bare. */
  readonly account: string
  readonly client: XmppClient
  readonly gateway: string
  /** Names this device at the gateway. */
  readonly node: string
  /** The gateway confirmed the device, and the server sends it pushes. */
  initialized: boolean
  /** The user signs out: whatever is still under way must not switch pushes on again. */
  retired?: boolean
  run?: Promise<void>
  nativeRun?: Promise<void>
  nativeToken?: string
  retryTimer?: ReturnType<typeof setTimeout>
  retryAt?: number
  retryAttempt: number
}

/** What the settings show of it. */
export const pushFacts: {
  /** Where the phone or browser gets its pushes. */
  token: string
  lastError: string | null
  serverSupports: boolean | null
  gatewayAck: boolean
} = { token: '', lastError: null, serverSupports: null, gatewayAck: false }

export const SESSION_CHANGED = 'Вход изменился – повторите регистрацию уведомлений'
const RETRY_SECONDS = [5, 15, 30, 60, 300]
const NODE_KEY = 'tremzorchat-push-node'

/** Set by whoever begins a registration. */
export const beginPushAgain = port((): void => {})

let current: PushContext | null = null
let waiting: { accept: () => void; cancel: (reason: Error) => void; matches: (ack: PushAck) => boolean } | null = null

export interface PushAck {
  from: string
  node: string
  request: string
  client: XmppClient
}

export const accountKey = (prefix: string, account: string): string => `${prefix}:v2:${encodeURIComponent(account)}`

const nodes = new Map<string, string>()

function nodeFor(account: string): string {
  const key = accountKey(NODE_KEY, account)
  const stored = readItem(key)
  if (stored && /^dev-[a-z\d-]{16,96}$/.test(stored)) return stored
  const known = nodes.get(account)
  if (known) return known
  const node = `dev-${toHex(crypto.getRandomValues(new Uint8Array(16)))}`
  nodes.set(account, node)
  writeItem(key, node) // if not, it is one for this run
  return node
}

/** The registration of the current login; none without one. */
export function currentPushContext(): PushContext | null {
  const client = getXmpp()
  const account = bareJid(getLocalJid())
  if (current && current.client === client && current.account === account) return current
  if (current) clearPushRetry(current)
  waiting?.cancel(new Error(SESSION_CHANGED))
  setFields(pushFacts, { gatewayAck: false, serverSupports: null, lastError: null })
  const [, domain] = /^[^@]+@([^@]+)$/.exec(account) ?? []
  current =
    client && domain
      ? {
          account,
          client,
          gateway: `push@${domain}/gateway`,
          node: nodeFor(account),
          initialized: false,
          retryAttempt: 0,
        }
      : null
  return current
}

export const isCurrentPush = (context: PushContext): boolean => !context.retired && currentPushContext() === context

/** Ask after every wait. */
export function checkCurrentPush(context: PushContext): void {
  if (!isCurrentPush(context)) throw new Error(SESSION_CHANGED)
}

/** One registration waits at a time: the next one takes its place. */
export function awaitAck(matches: (ack: PushAck) => boolean, limitMs: number): Promise<void> {
  waiting?.cancel(new Error('Регистрация заменена новым входом или запросом'))
  return new Promise<void>((resolve, reject) => {
    const settle = (end: () => void) => {
      clearTimeout(limit)
      if (waiting === mine) waiting = null
      end()
    }
    const limit = setTimeout(() => mine.cancel(new Error('Шлюз не подтвердил регистрацию уведомлений')), limitMs)
    const mine = {
      matches,
      accept: () => settle(resolve),
      cancel: (reason: Error) => settle(() => reject(reason)),
    }
    waiting = mine
  })
}

export function cancelAwaitedAck(reason: string): void {
  waiting?.cancel(new Error(reason))
}

/** Whether that was the awaited confirmation. Anything else changes nothing. */
export function takeAck(ack: PushAck): boolean {
  if (!waiting?.matches(ack)) return false
  waiting.accept()
  return true
}

export function clearPushRetry(context: PushContext): void {
  clearTimeout(context.retryTimer)
  context.retryTimer = context.retryAt = undefined
}

export function schedulePushRetry(context: PushContext): void {
  if (!isCurrentPush(context) || context.initialized || context.retryTimer !== undefined) return
  const delayMs = (RETRY_SECONDS[context.retryAttempt] ?? RETRY_SECONDS.at(-1)!) * 1000
  context.retryAttempt++
  context.retryAt = Date.now() + delayMs
  context.retryTimer = setTimeout(() => {
    clearPushRetry(context)
    if (isCurrentPush(context)) beginPushAgain()
  }, delayMs)
  log.warn('push', 'registration will retry', { delayMs })
}

/** For the settings to show. A phone tries again by itself. */
export function notePushFailure(context: PushContext, text: string): void {
  if (!isCurrentPush(context)) return
  pushFacts.lastError = text
  if (isNativeAndroid()) schedulePushRetry(context)
}

/* XEP-0357: Push Notifications */

import { conditionOf, errorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { type PushAddress, sendGatewayRegistration } from '@/settings/push/gatewayRegistration'
import {
  clearPushRetry,
  currentPushContext,
  isCurrentPush,
  notePushFailure,
  type PushContext,
  pushFacts,
} from '@/settings/push/pushContext'
import { xml } from '@/xmpp/client/createXmppClient'

const PUSH_NS = 'urn:xmpp:push:0'

export interface PushResult {
  ok: boolean
  error?: string
}

/**
 * Both directions send the same IQ set and differ just in the name of its child, so a disable
 * names exactly the gateway and node that the enable named. The caller rejects on an error answer
 * as well as on a timeout; both callers here catch that.
 */
function request({ client, gateway, node }: PushContext, action: 'enable' | 'disable'): Promise<unknown> {
  const change = xml(action, { xmlns: PUSH_NS, jid: gateway, node })
  return client.iqCaller.request(xml('iq', { type: 'set', id: makeId('push') }, change))
}

/** Has the account's server tell the gateway of messages for this device. */
export async function enableServerPush(context = currentPushContext()): Promise<PushResult> {
  if (!context || !isCurrentPush(context)) return { ok: false, error: 'нет соединения' }
  // Until the gateway has confirmed, it has no place to deliver to, so the server is not asked at
  // all.
  if (!pushFacts.gatewayAck) return { ok: false, error: 'Шлюз ещё не подтвердил регистрацию' }
  try {
    await request(context, 'enable')
    // Another sign-in may have taken over while the server was answering. This return keeps the
    // late answer from clearing the error in the shared pushFacts or marking the old context as
    // initialized.
    if (!isCurrentPush(context)) return { ok: false, error: 'Вход изменился' }
    log.info('push', 'server push enabled')
    context.initialized = true
    context.retryAttempt = 0
    clearPushRetry(context)
    pushFacts.lastError = null
    return { ok: true }
  } catch (error) {
    const text = errorText(error)
    context.initialized = false
    notePushFailure(context, text)
    log.warn('push', 'enable failed', error)
    return { ok: false, error: text }
  }
}

/** Without an answer the server goes on: then its pushes must reach nobody here. Others subscribe anew as they connect. */
async function endBrowserSubscription(): Promise<void> {
  // Each step may be missing: no service workers, no registration, no subscription. The chain then
  // ends in undefined and nothing is done.
  const registration = await navigator.serviceWorker?.getRegistration()
  await (await registration?.pushManager?.getSubscription())?.unsubscribe()
}

/** The user signs out: his messages are no longer this device's business. */
export async function disableServerPush(): Promise<void> {
  const context = currentPushContext()
  if (!context) return endBrowserSubscription()
  // Set before the first await, so whoever looks at the context while the server is still
  // answering already finds it retired.
  context.retired = true
  clearPushRetry(context)
  try {
    await request(context, 'disable')
    context.initialized = false
    log.info('push', 'server push disabled')
  } catch (error) {
    log.warn('push', 'disable failed', error)
    // An error with a condition counts as an answer, and the browser keeps its subscription. A
    // timeout has none, so the subscription is ended here.
    if (!conditionOf(error)) await endBrowserSubscription()
  }
}

async function featuresOf({ client }: PushContext, to: string): Promise<string[] | null> {
  try {
    const query = xml('iq', { type: 'get', to, id: makeId('disco') }, xml('query', { xmlns: NS.DISCO_INFO }))
    const answer = await client.iqCaller.request(query)
    const info = answer.getChild('query', NS.DISCO_INFO)
    // An answer without a query gives null, one without features gives an empty list. The caller's
    // `??` goes on to the next address only for null.
    return info?.getChildren('feature').map(({ attrs }) => attrs.var ?? '') ?? null
  } catch (error) {
    log.warn('push', 'disco failed', error)
    return null
  }
}

/** Null when nobody answered. */
export async function checkServerPushSupport(): Promise<boolean | null> {
  const context = currentPushContext()
  if (!context) return null
  // `user@host` gives `host`; the account must contain an @.
  const domain = context.account.split('@')[1]!
  const features = (await featuresOf(context, context.account)) ?? (await featuresOf(context, domain))
  if (!features || !isCurrentPush(context)) return null
  pushFacts.serverSupports = features.includes(PUSH_NS)
  log.info('push', 'server push support', { supports: pushFacts.serverSupports, total: features.length })
  return pushFacts.serverSupports
}

/** All that this device needs to be woken for messages. Rejects with a text for the user. */
export async function registerAndEnable(context: PushContext, address: PushAddress): Promise<void> {
  // This has to finish first, because enableServerPush refuses while pushFacts.gatewayAck is
  // unset.
  await sendGatewayRegistration(context, address)
  const { ok, error } = await enableServerPush(context)
  if (!ok) throw new Error(error)
  // Not awaited: the outcome goes into pushFacts for information and doesn't decide whether pushes
  // work.
  void checkServerPushSupport()
}

import { makeId } from '@/core/ids'
import { bareJid, jidResource } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import {
  accountKey,
  awaitAck,
  checkCurrentPush,
  isCurrentPush,
  type PushAck,
  type PushContext,
  pushFacts,
  takeAck,
} from '@/settings/push/pushContext'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'

export const PUSH_GATEWAY_NS = 'urn:tremzor:push:0'
const ACK_LIMIT_MS = 8000
const STALE_KEY = 'tremzorchat-push-stale'
const SENT_KEY = 'tremzorchat-push-token-sent'

/** It is for the gateway alone, and for now. */
export const unkept = () => [xml('no-store', { xmlns: NS.HINTS }), xml('no-permanent-store', { xmlns: NS.HINTS })]

/** Where pushes for this device go. The keys are a browser's. */
export interface PushAddress {
  token: string
  platform?: 'fcm' | 'webpush'
  p256dh?: string
  auth?: string
}

function store(change: () => void): void {
  try {
    change()
  } catch {
    // Only a note for the next start.
  }
}

/** Settles once the gateway has confirmed the device; rejects with a text for the user. */
export async function sendGatewayRegistration(context: PushContext | null, address: PushAddress): Promise<void> {
  if (!context) throw new Error('нет соединения')
  checkCurrentPush(context)
  pushFacts.gatewayAck = context.initialized = false
  const { token, platform = 'fcm', p256dh, auth } = address
  const { gateway, node, client } = context
  const id = makeId('push')
  const isOurs = (ack: PushAck) =>
    isCurrentPush(context) &&
    ack.client === client &&
    bareJid(ack.from) === bareJid(gateway) &&
    jidResource(ack.from) === jidResource(gateway) &&
    ack.node === node &&
    ack.request === id
  const keys = Object.entries({ p256dh, auth }).flatMap(([name, value]) => (value ? [xml(name, {}, value)] : []))
  const register = xml(
    'register',
    { xmlns: PUSH_GATEWAY_NS },
    xml('node', {}, node),
    xml('token', {}, token),
    xml('platform', {}, platform),
    ...keys,
  )
  const confirmed = awaitAck(isOurs, ACK_LIMIT_MS)
  const sent = client.send(xml('message', { type: 'chat', to: gateway, id }, register, ...unkept()))
  await Promise.all([sent, confirmed])
  checkCurrentPush(context)
  store(() => localStorage.setItem(accountKey(SENT_KEY, context.account), token))
  log.info('push', 'registration acknowledged', { platform })
}

/** The gateway's word on a registration. */
export function notePushAck(from: string, node: string, request: string, client: XmppClient): boolean {
  if (!takeAck({ from, node, request, client })) return false
  pushFacts.gatewayAck = true
  const account = bareJid(client.jid?.toString())
  store(() => localStorage.removeItem(accountKey(STALE_KEY, account)))
  log.info('push', 'gateway confirmed registration')
  return true
}

import { Client, type Element, jid, type JID, xml } from '@xmpp/client-core'
import iqCallee, { type IqCallee } from '@xmpp/iq/callee.js'
import iqCaller, { type IqCaller } from '@xmpp/iq/caller.js'
import middleware, { type StanzaHandler } from '@xmpp/middleware'
import streamFeatures, { type StreamFeatures } from '@xmpp/stream-features'
import streamManagement, { type StreamManagement } from '@xmpp/stream-management'
import websocket from '@xmpp/websocket'
import { bareJid, jidResource } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { TookTooLong } from '@/core/withTimeout'
import { refuseOversized } from '@/xmpp/client/frameSize'
import { noteHeardFrom, onSilence } from '@/xmpp/client/onSilence'
import { anonymous, plain, scramSha1 } from '@/xmpp/client/saslMechanisms'
import { negotiateSasl } from '@/xmpp/client/saslNegotiation'

export { jid, xml }
export type { Element, JID }

export const NS_STANZAS = 'urn:ietf:params:xml:ns:xmpp-stanzas'
const NS_BIND = 'urn:ietf:params:xml:ns:xmpp-bind'
const NS_SESSION = 'urn:ietf:params:xml:ns:xmpp-session'

/** The library also limits single steps with this, far too short for a slow connection unless it is raised. */
const STEP_TIMEOUT_MS = 30_000

export interface XmppClient extends Client {
  iqCaller: IqCaller
  iqCallee: IqCallee
  streamManagement: StreamManagement
}

interface XmppLogin {
  /** The WebSocket URL. */
  service: string
  domain: string
  /** The account's local part. */
  username: string
  password: string
  resource: string
}

/** A client that is neither started nor the session's current one. It never reconnects by itself. */
export function createXmppClient({ service, domain, username, password, resource }: XmppLogin): XmppClient {
  const entity = new Client({ service, domain, timeout: STEP_TIMEOUT_MS })
  websocket({ entity })
  listen(entity)
  dropUnaddressed(entity)
  refuseUnaddressed(entity)
  refuseEarlyStanzas(entity)
  refuseLargeStanzas(entity)
  const stanzas = middleware({ entity })
  stanzas.use(nameBareErrors)
  const features = streamFeatures({ middleware: stanzas })
  const caller = iqCaller({ entity, middleware: stanzas })
  waitWhileHeard(entity, caller, domain)
  const callee = iqCallee({ entity, middleware: stanzas })

  const mechanisms = negotiateSasl(features, domain, { username, password })
  for (const mechanism of [plain, anonymous, scramSha1]) mechanisms.use(mechanism)

  // Each feature wraps the next one: "online" comes last, after stream management, which needs the bound resource.
  features.use('bind', NS_BIND, async (_context, next) => {
    await next()
    entity._ready(false)
  })
  const management = streamManagement({ streamFeatures: features, entity, middleware: stanzas })
  bindResource(features, caller, entity, resource)

  return Object.assign(entity, {
    start: startOrFail(entity),
    iqCaller: caller,
    iqCallee: callee,
    streamManagement: management,
  })
}

/** Data after the stream's end would make the library throw inside the socket's event. */
function listen(entity: Client): void {
  const take = entity._onData.bind(entity)
  entity._onData = (data) => {
    noteHeardFrom(entity)
    if (entity.parser) take(data)
  }
}

function isAddress(text?: string): boolean {
  try {
    return !text || Boolean(jid(text))
  } catch {
    return false
  }
}

/** An address without a domain would make the library throw inside the socket's event, too. */
function dropUnaddressed(entity: Client): void {
  const take = entity._onElement.bind(entity)
  entity._onElement = (element) => {
    if (isAddress(element.attrs.from) && isAddress(element.attrs.to)) take(element)
  }
}

/** The library sends to an impossible address, but doesn't count that: later receipts would be for the wrong stanzas. */
function refuseUnaddressed(entity: Client): void {
  const send = entity.send.bind(entity)
  entity.send = (element) =>
    isAddress(element.attrs.to) ? send(element) : Promise.reject(new Error(`No address: ${element.attrs.to}`))
}

/** The library throws on an error without a condition: the request would hang, and the session show an error. */
const nameBareErrors: StanzaHandler = ({ stanza }, next) => {
  if (stanza.is('iq') && stanza.attrs.type === 'error' && !stanza.getChild('error')?.getChildElements().length)
    stanza.children = [xml('error', { type: 'cancel' }, xml('undefined-condition', { xmlns: NS_STANZAS }))]
  return next()
}

/** A server ends the stream when a stanza comes before the login: a single key press would cost the whole attempt. */
function refuseEarlyStanzas(entity: Client): void {
  const send = entity.send.bind(entity)
  const isEarly = (element: Element) =>
    entity.status !== 'online' &&
    ['message', 'presence', 'iq'].includes(element.name) &&
    !element.getChild('bind', NS_BIND) &&
    !element.getChild('session', NS_SESSION)
  entity.send = (element) => (isEarly(element) ? Promise.reject(new Error('Not connected')) : send(element))
}

/** Even 64 kbit/s bring 5 MB by then. */
const LONGEST_ANSWER_MS = 10 * 60_000

/** Another device, or another server, that doesn't answer has nothing to do with this one's line. */
function waitWhileHeard(entity: Client, caller: IqCaller, domain: string): void {
  const request = caller.request.bind(caller)
  const isOwnServer = (to = domain) => !jidResource(to) && `.${bareJid(to).split('@').at(-1)}`.endsWith(`.${domain}`)
  const ping = () => request(xml('iq', { type: 'get', to: domain }, xml('ping', { xmlns: NS.PING })), LONGEST_ANSWER_MS)
  caller.request = (iq, patience = STEP_TIMEOUT_MS) => {
    if (!isOwnServer(iq.attrs.to)) return request(iq, patience)
    return new Promise((resolve, reject) => {
      const giveUp = () => reject(new TookTooLong('No answer'))
      const stop = onSilence(entity, patience, giveUp, ping)
      request(iq, LONGEST_ANSWER_MS).then(resolve, reject).finally(stop)
    })
  }
}

/** Refused before the library counts the stanza, so that it isn't repeated on a resumed connection either. */
function refuseLargeStanzas(entity: Client): void {
  const write = entity.write.bind(entity)
  entity.write = async (text) => {
    refuseOversized(text)
    await write(text)
  }
}

function bindResource(features: StreamFeatures, caller: IqCaller, entity: Client, resource: string): void {
  features.use('bind', NS_BIND, async ({ stanza }, next) => {
    const bound = await caller.set(xml('bind', { xmlns: NS_BIND }, xml('resource', {}, resource)))
    entity._jid(bound?.getChildText('jid') ?? '')
    const session = stanza.getChild('session', NS_SESSION)
    if (session && !session.getChild('optional')) await caller.set(xml('session', { xmlns: NS_SESSION }))
    await next()
  })
}

/** The library's own start never settles when the socket closes between the opened stream and "online". */
function startOrFail(entity: Client): () => Promise<JID> {
  const start = entity.start.bind(entity)
  return () =>
    new Promise((resolve, reject) => {
      const dropped = () => reject(Object.assign(new Error('Closed while signing in'), { code: 'ECONNERROR' }))
      entity.once('disconnect', dropped)
      start()
        .then(resolve, reject)
        .finally(() => entity.removeListener('disconnect', dropped))
    })
}

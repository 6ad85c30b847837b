import type { IqContext } from '@xmpp/iq/callee.js'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { NS_STANZAS, type Element, xml } from '@/xmpp/client/createXmppClient'
import { callIqs, callIqTakers } from '@/xmpp/ports'
import { handleRosterPush, NS_ROSTER } from '@/xmpp/roster/roster'
import { buildDiscoInfo } from '@/xmpp/session/discoIdentity'
import { isStaleEvent, type LiveSession } from '@/xmpp/session/liveSession'
import { takenBy } from '@/xmpp/session/takenBy'

const refusal = (condition: string) => xml('error', { type: 'cancel' }, xml(condition, { xmlns: NS_STANZAS }))

/**
 * Answers requests to this device. Nothing here may throw: the library would report it as an error of the connection.
 */
export function answerIqs(session: LiveSession): void {
  const { iqCallee } = session.client
  iqCallee.get(NS.PING, 'ping', () => true)
  iqCallee.get(NS.DISCO_INFO, 'query', ({ element }) => buildDiscoInfo(element.attrs.node?.slice(0, 1024)))
  iqCallee.set(NS_ROSTER, 'query', ({ stanza }) => !isStaleEvent(session, 'roster-push') && handleRosterPush(stanza))
  iqCallee.get('urn:tremzor:cabin-voice-keys:1', 'keys', ({ stanza }) => answerCabinKeys(stanza))
  iqCallee.set(NS.JINGLE, 'jingle', () => refusal('not-authorized')) // calls are only accepted encrypted
  iqCallee.set(NS.CALL_ENCRYPTED, 'call', (context) => answerSealedCall(session, context))
}

async function answerCabinKeys(request: Element): Promise<Element> {
  try {
    return (await callIqs.answerCabinKeys(request)) ?? refusal('not-authorized')
  } catch (error) {
    log.warn('call', 'cabin keys request failed', error)
    return refusal('not-authorized')
  }
}

/** The answer of a stale session is left to the library, which refuses. */
async function answerSealedCall(session: LiveSession, { stanza }: IqContext): Promise<Element | true | undefined> {
  if (isStaleEvent(session, 'call-iq')) return undefined
  try {
    const inner = await callIqs.open(stanza)
    if (isStaleEvent(session, 'call-iq-opened')) return undefined
    return takenBy(callIqTakers, inner) ? await callIqs.replyFor(inner) : refusal('item-not-found')
  } catch (error) {
    log.warn('call', 'encrypted call signaling rejected', error)
    const { from } = stanza.attrs
    if (from && !isStaleEvent(session, 'call-iq-diagnostic')) callIqs.noteRejected(from, error)
    return refusal('not-authorized')
  }
}

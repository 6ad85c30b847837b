/* XEP-0198: Stream Management */

import { NS } from '@/core/namespaces'
import { LINE_BROKE } from '@/xmpp/client/captureSession'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { onSilence } from '@/xmpp/client/onSilence'
import { whileConnected } from '@/xmpp/client/whileConnected'
import { DeliveryRefused, DeliveryUnconfirmed, ServerFull } from '@/xmpp/outbox/outboxErrors'
import { isFromAddress, isRefusedForNow, isReturned, returnReason } from '@/xmpp/receiving/messageElement'

const NS_SM = 'urn:xmpp:sm:3'
const CONFIRM_MS = 30_000

/** Resolves when the server has everything written before: it answers in order, so any reply to this ping proves it. */
export async function pingAfter(client: XmppClient, domain: string): Promise<void> {
  const ping = xml('iq', { type: 'get', to: domain }, xml('ping', { xmlns: NS.PING }))
  try {
    await client.iqCaller.request(ping, CONFIRM_MS)
  } catch (error) {
    if (!(error instanceof Error && error.name === 'StanzaError')) throw new DeliveryUnconfirmed()
  }
}

/**
 * Resolves once the server has everything written before. Rejects, with a text for the user, when the connection is
 * dead.
 */
export async function demandLine(client: XmppClient): Promise<void> {
  try {
    await whileConnected(client, pingAfter(client, client.jid?.domain ?? ''), LINE_BROKE)
  } catch (error) {
    throw new Error(LINE_BROKE, { cause: error })
  }
}

async function writeAndWait(client: XmppClient, stanza: Element): Promise<void> {
  const { streamManagement } = client
  if (!streamManagement.enabled) {
    const domain = client.jid?.domain ?? ''
    await client.send(stanza)
    return pingAfter(client, domain)
  }
  return new Promise((resolve, reject) => {
    const settle = (finish: () => void) => {
      stop()
      streamManagement.removeListener('ack', onAck)
      client.removeListener('disconnect', onLost)
      finish()
    }
    const onAck = (acknowledged: Element) => {
      if (acknowledged === stanza) settle(resolve)
    }
    const onLost = () => settle(() => reject(new DeliveryUnconfirmed()))
    const stop = onSilence(client, CONFIRM_MS, onLost, () => pingAfter(client, client.jid?.domain ?? ''))
    streamManagement.on('ack', onAck)
    client.on('disconnect', onLost)
    client
      .send(stanza)
      .then(() => client.send(xml('r', { xmlns: NS_SM })))
      .catch((error: unknown) => settle(() => reject(error instanceof Error ? error : new Error(String(error)))))
  })
}

/**
 * Runs `written`, which sends the stanza. Rejects with `DeliveryRefused` or `ServerFull` when the stanza is returned
 * meanwhile.
 */
export async function unlessReturned(client: XmppClient, stanza: Element, written: () => Promise<void>): Promise<void> {
  let refusal: Error | undefined
  const look = (answer: Element) => {
    const { id, from } = answer.attrs
    if (id === stanza.attrs.id && isFromAddress(from, stanza.attrs.to) && isReturned(answer))
      refusal = isRefusedForNow(answer) ? new ServerFull() : new DeliveryRefused(returnReason(answer))
  }
  client.on('stanza', look)
  try {
    await written() // an error arrives before the confirmation
  } finally {
    client.removeListener('stanza', look)
  }
  if (refusal) throw refusal
}

/**
 * Sends a stanza and waits until the server has it: on a dead connection, writing alone seems to succeed. Rejects with
 * `DeliveryUnconfirmed` when the connection is lost first or nothing comes within 30 s, and with `DeliveryRefused` or
 * `ServerFull` when the stanza is returned.
 */
export const sendConfirmed = (client: XmppClient, stanza: Element): Promise<void> =>
  unlessReturned(client, stanza, () => writeAndWait(client, stanza))

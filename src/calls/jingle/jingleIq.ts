/* XEP-0166: Jingle */

import { makeId } from '@/core/ids'
import { NS } from '@/core/namespaces'
import { sealCallIq } from '@/calls/sealing/sealCallIq'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/** A signal to another device, still to be encrypted. */
export const jingleIq = (
  to: string,
  attributes: { action: string; sid: string; initiator?: string; responder?: string },
  children: readonly Element[],
): Element =>
  xml('iq', { type: 'set', to, id: makeId('j') }, xml('jingle', { xmlns: NS.JINGLE, ...attributes }, ...children))

/** Sends a signal without waiting for an answer; settles when it is written. Never rejects. */
export async function sendUnanswered(iq: Element, onFailure: (error: unknown) => void): Promise<void> {
  const client = getXmpp()
  if (!client) return
  try {
    const sealed = await sealCallIq(iq)
    if (getXmpp() === client) await client.send(sealed)
  } catch (error) {
    onFailure(error)
  }
}

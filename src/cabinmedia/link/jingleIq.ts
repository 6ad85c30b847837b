/*
 * Builds jingle signals for another member and sends them sealed. The server connection that was
 * there at the start has to be the same one after sealing; otherwise the signal is dropped without
 * a report. Failures go to the caller's handler or, without one, to the log.
 */
import { makeId } from '@/core/ids'
import { NS } from '@/core/namespaces'
import { log } from '@/core/log/logger'
import { sealCallIq } from '@/calls/sealing/sealCallIq'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/**
 * The value becomes the name of the element within reason, so its spelling goes out as it stands
 * here.
 */
export type TerminateReason = 'success' | 'decline' | 'busy' | 'connectivity-error' | 'failed-application'

/** A signal to another member, still to be sealed. */
export const jingleIq = (
  to: string,
  attributes: { action: string; sid: string; initiator?: string; responder?: string },
  children: readonly Element[],
): Element =>
  xml('iq', { type: 'set', to, id: makeId('j') }, xml('jingle', { xmlns: NS.JINGLE, ...attributes }, ...children))

/** Sends a signal without waiting for an answer; settles when it is written. Never rejects. */
export async function sendJingle(iq: Element, onFailure?: (error: unknown) => void): Promise<void> {
  const client = getXmpp()
  if (!client) return
  try {
    const sealed = await sealCallIq(iq)
    if (getXmpp() === client) await client.send(sealed)
  } catch (error) {
    if (onFailure) onFailure(error)
    else log.warn('jingle', '[room] jingle send', error)
  }
}

export const endSession = (to: string, sid: string, reason: TerminateReason): Promise<void> =>
  sendJingle(jingleIq(to, { action: 'session-terminate', sid }, [xml('reason', {}, xml(reason))]))

/*
 * Sends signals to another member through sendUnanswered and builds the one that ends a session,
 * with the reason as the name of an inner element.
 */
import { log } from '@/core/log/logger'
import { jingleIq, sendUnanswered } from '@/calls/jingle/jingleIq'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

export type TerminateReason = 'success' | 'decline' | 'busy' | 'connectivity-error' | 'failed-application'

/**
 * Stands in when a caller brings no handler of his own.
 */
const warn = (error: unknown) => log.warn('jingle', '[room] jingle send', error)

/** A signal to another member. Settles when it is written, and never rejects. */
export const sendJingle = (iq: Element, onFailure = warn): Promise<void> => sendUnanswered(iq, onFailure)

export const endSession = (to: string, sid: string, reason: TerminateReason): Promise<void> =>
  sendJingle(jingleIq(to, { action: 'session-terminate', sid }, [xml('reason', {}, xml(reason))]))

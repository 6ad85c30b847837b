import type { XmppClient } from '@/xmpp/client/createXmppClient'

/** The last login, for reconnects. Its password lives only here, in memory. */
export interface LastLogin {
  user: string
  password: string
  domain: string
  /** False until the server accepted the password once. */
  verified?: boolean
}

let client: XmppClient | null = null
let localJid: string | null = null
let domain: string | null = null

/**
 * The client of the running session, none between sessions. Take it at the moment of sending; after a wait,
 * compare it and the local JID with those captured before, and drop the result when either changed.
 */
export const getXmpp = (): XmppClient | null => client
export const setXmpp = (next: XmppClient | null): void => void (client = next)

/** The full JID that the server bound; none until the session is online. */
export const getLocalJid = (): string | null => localJid
export const setLocalJid = (jid: string | null): void => void (localJid = jid)

export const getDomain = (): string | null => domain
export const setDomain = (next: string): void => void (domain = next)

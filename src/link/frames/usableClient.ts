import { getXmpp } from '@/xmpp/client/sessionRuntime'
import type { XmppClient } from '@/xmpp/client/createXmppClient'

/** Connections of accounts that ended. They may live on for a moment, but Link says nothing over them. */
const retired = new WeakSet<XmppClient>()

export function retireLinkClient(): void {
  const client = getXmpp()
  if (client) retired.add(client)
}

/** The connection that Link may use. */
export function usableLinkClient(): XmppClient | null {
  const client = getXmpp()
  return client && !retired.has(client) ? client : null
}

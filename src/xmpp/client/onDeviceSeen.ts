import { sameBareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { captureSession } from '@/xmpp/client/captureSession'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'

/**
 * Calls back whenever another device of that person sends its presence, over the current connection or a later one.
 * Each presence counts, since a device that comes back keeps its address and often never went offline for the server.
 * The returned function ends it, as another login does.
 */
export function onDeviceSeen(person: string, tell: (device: string, line: XmppClient) => void): () => void {
  const { sameAccount } = captureSession()
  let line: XmppClient | null = null
  const look = ({ name, attrs: { from = '', type } }: Element) => {
    if (line && name === 'presence' && !type && sameBareJid(from, person) && from !== getLocalJid()) tell(from, line)
  }
  const listenOn = (next: XmppClient | null) => {
    if (next === line) return
    line?.removeListener('stanza', look)
    line = next
    line?.on('stanza', look)
  }
  listenOn(getXmpp())
  const stop = useSession.subscribe(() => (sameAccount() ? listenOn(getXmpp()) : end()))
  const end = () => {
    stop()
    listenOn(null)
  }
  return end
}

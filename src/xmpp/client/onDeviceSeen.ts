import { sameBareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { captureSession } from '@/xmpp/client/captureSession'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'

/**
 * Calls back for each other device of a person that says it is there, over whichever line this one has. A device that
 * comes back keeps its address and often never left, so each presence counts. The answer ends it, as another login does.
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

import { makeId } from '@/core/ids'
import { sameBareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { HISTORY_RECEIVE_TIMEOUT_MS, HISTORY_TRANSFER_NS } from '@/crypto/transfer/historyArchive'
import { captureSession } from '@/xmpp/client/captureSession'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'

/**
 * Tells the account's other devices where a history lies. Whoever waits for it may have no line just then, or this
 * device's is dead: each one that appears while the code holds is told again.
 */
export async function tellOwnDevices(transfer: Record<'id' | 'url' | 'spub' | 'sha' | 'bytes', string>): Promise<void> {
  const { client, account, sameAccount } = captureSession()
  if (!client) throw new Error('Нет соединения XMPP')
  // Not a headline: the server drops those that an account sends to itself.
  const notice = (to: string) =>
    xml(
      'message',
      { type: 'chat', to, id: makeId('tr') },
      xml('transfer', { xmlns: HISTORY_TRANSFER_NS, ...transfer }),
      xml('no-store', { xmlns: NS.HINTS }),
    )

  let line: XmppClient | null = null
  // A device that comes back keeps its address and often never left, so each presence counts.
  const greet = ({ name, attrs: { from = '', type } }: Element) => {
    const isOther = name === 'presence' && !type && sameBareJid(from, account) && from !== getLocalJid()
    if (isOther) line?.send(notice(from)).catch(() => {}) // the next line brings its presence again
  }
  const listenOn = (next: XmppClient | null) => {
    if (next === line) return
    line?.removeListener('stanza', greet)
    line = next
    line?.on('stanza', greet)
  }
  listenOn(client)
  const stop = useSession.subscribe(() => (sameAccount() ? listenOn(getXmpp()) : end()))
  const timer = setTimeout(() => end(), HISTORY_RECEIVE_TIMEOUT_MS)
  const end = () => {
    clearTimeout(timer)
    stop()
    listenOn(null)
  }
  await client.send(notice(account))
}

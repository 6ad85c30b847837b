import { makeId } from '@/core/ids'
import { sealControl } from '@/crypto/control/sealControl'
import { buildP2pFileElement, type P2pFileSignal } from '@/media/transfer/transferSignals'
import { xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/** Tells the other side something about a transfer, unreadable for anybody else. Throws with a text for the user. */
export async function sendP2pFileControl(to: string, signal: P2pFileSignal): Promise<void> {
  const xmpp = getXmpp()
  if (!xmpp) throw new Error('Нет подключения к серверу')
  const sealed = await sealControl('p2p-file', to, 'chat', buildP2pFileElement(signal))
  await xmpp.send(xml('message', { type: 'chat', to, id: makeId('p2pf') }, ...sealed))
}

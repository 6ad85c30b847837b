import { makeId } from '@/core/ids'
import { NS } from '@/core/namespaces'
import { HISTORY_RECEIVE_TIMEOUT_MS, HISTORY_TRANSFER_NS } from '@/crypto/transfer/historyArchive'
import { captureSession } from '@/xmpp/client/captureSession'
import { xml } from '@/xmpp/client/createXmppClient'
import { onDeviceSeen } from '@/xmpp/client/onDeviceSeen'

/**
 * Tells the account's other devices where a history is stored. Either side may be offline just then: each device that
 * appears while the code is valid is told again.
 */
export async function tellOwnDevices(transfer: Record<'id' | 'url' | 'spub' | 'sha' | 'bytes', string>): Promise<void> {
  const { client, account } = captureSession()
  if (!client) throw new Error('Нет соединения XMPP')
  // Not a headline: the server drops those that an account sends to itself.
  const notice = (to: string) =>
    xml(
      'message',
      { type: 'chat', to, id: makeId('tr') },
      xml('transfer', { xmlns: HISTORY_TRANSFER_NS, ...transfer }),
      xml('no-store', { xmlns: NS.HINTS }),
    )

  // The next connection announces it again.
  const stop = onDeviceSeen(account, (device, line) => void line.send(notice(device)).catch(() => {}))
  setTimeout(stop, HISTORY_RECEIVE_TIMEOUT_MS)
  await client.send(notice(account))
}

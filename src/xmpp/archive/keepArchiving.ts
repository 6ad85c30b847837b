/* XEP-0441: Message Archive Management Preferences */

import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { showToast } from '@/core/notify/toast'
import { captureSession } from '@/xmpp/client/captureSession'
import { xml } from '@/xmpp/client/createXmppClient'

/**
 * Only the archive holds what comes while all devices are off. In other programs one can forbid it to the server, and
 * whoever has the password can, too: texts would be lost without a word, while their senders see that the server has
 * them.
 */
export async function keepArchiving(): Promise<void> {
  const { client, sameConnection } = captureSession()
  const prefs = await client?.iqCaller.get(xml('prefs', { xmlns: NS.MAM }))
  const kept = prefs?.attrs.default
  const isForbidden = kept === 'never' || prefs?.getChild('never')?.getChild('jid') !== undefined
  if (!client || !prefs || (kept === 'always' && !isForbidden) || !sameConnection()) return
  await client.iqCaller.set(xml('prefs', { xmlns: NS.MAM, default: 'always' }, xml('always'), xml('never')))
  log.warn('mam', 'the server was told not to archive everything')
  if (isForbidden)
    showToast('Сервер хранил не все сообщения: что пришло, пока вас не было, могло потеряться. Теперь он хранит всё.', {
      sticky: true,
    })
}

import { sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { port } from '@/core/ports'
import { useSession } from '@/core/session/sessionStore'
import { HISTORY_TRANSFER_NS } from '@/crypto/transfer/historyArchive'
import type { Element } from '@/xmpp/client/createXmppClient'
import { hasCarbon, unwrapCarbon } from '@/xmpp/session/carbons'

export const noteStray = ({ attrs: { id } }: Element): void =>
  log.info('transfer', 'transfer element without pending session', { id })

/** Plugged by whoever waits for a history: until then nobody needs what receives one. */
export const transferTaker = port(noteStray)

/** Takes every notice of a transfer. Only one that the account itself sent counts: anybody may have seen the code. */
export function handleTransferStanza(stanza: Element): boolean {
  const account = useSession.getState().jid
  const message = hasCarbon(stanza) ? unwrapCarbon(stanza, account)?.message : stanza
  const transfer = message?.getChild('transfer', HISTORY_TRANSFER_NS)
  if (!transfer) return false
  if (sameBareJid(message?.attrs.from, account)) transferTaker(transfer)
  else log.warn('transfer', 'transfer notice of a stranger ignored', { id: transfer.attrs.id })
  return true
}

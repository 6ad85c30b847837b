/* XEP-0461: Message Replies */

import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import type { ReplyTarget } from '@/xmpp/outbox/outboxItems'

/** Control characters that XML 1.0 forbids: a server ends the stream of whoever sends one. */
export function hasIllegalXmlChars(text: string): boolean {
  for (let i = 0; i < text.length; i++) {
    const code = text.charCodeAt(i)
    if (code < 0x20 && code !== 0x09 && code !== 0x0a && code !== 0x0d) return true
  }
  return false
}

export const originIdChild = (id: string): Element => xml('origin-id', { xmlns: NS.SID, id })

export interface EncryptedMessage {
  to: string
  id: string
  group: boolean
  /** The encrypted elements. */
  sealed: readonly Element[]
  replyTo?: Pick<ReplyTarget, 'id' | 'from'>
}

export function encryptedTextStanza({ to, id, group, sealed, replyTo }: EncryptedMessage): Element {
  return xml(
    'message',
    { type: group ? 'groupchat' : 'chat', to: bareJid(to), id },
    originIdChild(id),
    ...sealed,
    replyTo && xml('reply', { xmlns: NS.REPLY, to: bareJid(replyTo.from), id: replyTo.id }),
    xml('active', { xmlns: NS.CHATSTATES }),
    !group && xml('request', { xmlns: NS.RECEIPTS }),
  )
}

import { CABIN_MODERATION_NS } from '@/cabins/moderation/moderationElement'
import { jidResource } from '@/core/jid'
import { port } from '@/core/ports'
import { isRoomJid } from '@/core/session/contactOf'
import type { Element } from '@/xmpp/client/createXmppClient'

/** Connected while a cabin may be watched. */
export const handleModerationHeadline = port((_message: Element, _moderation: Element): void => {})

/** Takes what rooms say of who may speak, and the requests of older programs, which nobody obeys any more. */
export function isCabinModStanza(message: Element): boolean {
  const moderation = message.getChild('moderation', CABIN_MODERATION_NS)
  if (moderation) {
    handleModerationHeadline(message, moderation)
    return true
  }
  const { from = '' } = message.attrs
  return Boolean(message.getChild('mute-request', 'urn:tremzor:cabin-mod:0') && jidResource(from) && isRoomJid(from))
}

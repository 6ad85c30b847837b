import { useState } from 'react'
import { forwardMessage } from '@/chat/actions/forwardMessage'
import type { Point } from '@/chat/messages/rowContract'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid, sameBareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isChat } from '@/core/session/contact'
import { messagePreviewText } from '@/core/session/messagePreview'
import { useSession } from '@/core/session/sessionStore'
import { asItStands } from '@/core/session/storedMessages'
import { ContextMenu } from '@/look/menu/ContextMenu'

const MAX_CHATS = 12
/** A family calls its group as its list calls the mother. */
const KIND_ICONS = { chat: 'contact', group: 'members', channel: 'channel' } as const

interface ForwardMenuProps {
  peer: string
  peerName: string
  message: ChatMessage
  at: Point
  onClose: () => void
}

/** The chats that a message can go on to. */
export function ForwardMenu({ peer, peerName, message, at, onClose }: ForwardMenuProps) {
  // As it was opened: a message that comes meanwhile would put another chat under the press.
  const [items] = useState(() => {
    const { jid, contacts } = useSession.getState()
    const { sortContacts, displayName } = useChatPrefs.getState()
    const account = bareJid(jid)
    return sortContacts(contacts.filter(isChat), account)
      .filter((contact) => !sameBareJid(contact.jid, peer))
      .slice(0, MAX_CHATS)
      .map((contact) => ({
        id: `fwd-${contact.jid}`,
        label: `↪ ${displayName(contact, account)}`,
        icon: KIND_ICONS[contact.kind ?? 'chat'],
        onClick: () => void forwardMessage(contact.jid, asItStands(peer, message), peerName),
      }))
  })
  return <ContextMenu {...at} title={messagePreviewText(message)} items={items} onClose={onClose} />
}

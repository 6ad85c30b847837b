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
const KIND_WORDS = { chat: '', group: ' (группа)', channel: ' (канал)' } as const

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
    const chats = sortContacts(contacts.filter(isChat), account)
      .filter((contact) => !sameBareJid(contact.jid, peer))
      .slice(0, MAX_CHATS)
      .map((contact) => ({ jid: contact.jid, kind: contact.kind ?? 'chat', name: displayName(contact, account) }))
    return chats.map(({ jid: target, kind, name }) => {
      // A family calls its group as its list calls the mother.
      const isTwin = chats.some((other) => other.jid !== target && other.name === name)
      return {
        id: `fwd-${target}`,
        label: `↪ ${name}${isTwin ? KIND_WORDS[kind] : ''}`,
        onClick: () => void forwardMessage(target, asItStands(peer, message), peerName),
      }
    })
  })
  return <ContextMenu {...at} title={messagePreviewText(message)} items={items} onClose={onClose} />
}

import { Composer } from '@/chat/composer/Composer'
import { MessageList } from '@/chat/messages/MessageList'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { conversationKey } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import type { Contact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { IconButton } from '@/look/controls/IconButton'
import './open.css'

const NO_MESSAGES: ChatMessage[] = []

interface OpenChatViewProps {
  account: string
  contact: Contact
  /** Back to the chat list, where the two take turns. */
  onBack: () => void
  /** Offers the ways to send a text that encryption holds back. */
  onTrustRequired?: (peer: string, message: ChatMessage) => void
}

/** The chat on screen, from its header to the composer. */
export function OpenChatView({ account, contact, onBack, onTrustRequired }: OpenChatViewProps) {
  const peer = contact.jid
  const messages = useSession((session) => session.messages[conversationKey(account, peer)] ?? NO_MESSAGES)
  const name = useChatPrefs((prefs) => prefs.displayName(contact, account))
  return (
    <section className="open-chat" aria-label={name}>
      <header className="open-chat-header">
        <IconButton className="open-chat-back" icon="arrow-left" label="Назад" onClick={onBack} />
        <h2>{name}</h2>
      </header>
      <MessageList messages={messages} peerJid={peer} peerName={name} onTrustRequired={onTrustRequired} />
      <Composer to={peer} onTrustRequired={onTrustRequired} />
    </section>
  )
}

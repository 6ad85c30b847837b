import { useEffect } from 'react'
import { retryQuietly } from '@/chat/actions/sendAgain'
import { useChatScreen } from '@/chat/chatScreenStore'
import { Composer } from '@/chat/composer/Composer'
import { ChatHeaderTitle } from '@/chat/list/ChatHeaderTitle'
import { SavedChatNotice } from '@/chat/list/SavedChatNotice'
import { MessageList } from '@/chat/messages/MessageList'
import { useConnection } from '@/chat/list/useOfflineIndicator'
import type { MessageHelp } from '@/chat/messages/rowContract'
import { ChatHeaderButtons } from '@/chat/open/ChatHeaderButtons'
import { ChatSearchBar, findByKey } from '@/chat/open/ChatSearchBar'
import { chatStatus } from '@/chat/open/chatStatus'
import { GroupMembersPanel } from '@/chat/open/GroupMembersPanel'
import { useChatSearch } from '@/chat/open/useChatSearch'
import { openChat } from '@/chat/openChat'
import { chatPlaces } from '@/chat/ports'
import { GroupRecipientsGate } from '@/chat/widgets/GroupRecipientsGate'
import { NewDeviceLine } from '@/chat/widgets/NewDeviceLine'
import { RoomAbsenceLine } from '@/chat/widgets/RoomAbsenceLine'
import { SendStatusBar } from '@/chat/widgets/SendStatusBar'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { conversationKey, sameBareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { chatKindOf, type Contact, isRoom } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { useAllowedPeople, useRefusedNames } from '@/crypto/screens/recipientsReview'
import { P2pTransferTray } from '@/media/transfer/TransferTray'
import './open.css'

const NO_MESSAGES: ChatMessage[] = []

interface OpenChatViewProps extends MessageHelp {
  account: string
  contact: Contact
  /** Back to the chat list, where the two take turns. */
  onBack: () => void
}

/** The chat on screen, from its header to the composer. */
export function OpenChatView({ account, contact, onBack, ...help }: OpenChatViewProps) {
  const peer = contact.jid
  const saved = sameBareJid(peer, account)
  const kind = chatKindOf(contact)
  const messages = useSession((session) => session.messages[conversationKey(account, peer)] ?? NO_MESSAGES)
  const name = useChatPrefs((prefs) => prefs.displayName(contact, account))
  const allowed = useAllowedPeople(account, peer)
  const refused = useRefusedNames(account, peer)
  const conn = useConnection()
  const searchOpen = useChatScreen((screen) => screen.chatSearchOpen)
  const membersOpen = useChatScreen((screen) => screen.membersOpen) && isRoom(contact)
  const search = useChatSearch(account, peer, messages)
  useEffect(() => {
    window.addEventListener('keydown', findByKey)
    return () => window.removeEventListener('keydown', findByKey)
  }, [])
  const { CallDock } = chatPlaces
  return (
    <section className="open-chat" aria-label={name}>
      <header className="open-chat-header">
        <ChatHeaderTitle
          name={name}
          jid={peer}
          saved={saved}
          kind={kind}
          status={chatStatus(contact, name, { saved, conn, allowed, refused })}
          live={!saved && conn === 'online' && contact.chatState === 'composing'}
          onBack={onBack}
        />
        <ChatHeaderButtons account={account} contact={contact} saved={saved} />
      </header>
      <div className="open-chat-main">
        {saved && <SavedChatNotice />}
        <P2pTransferTray peer={peer} onOpenChat={openChat} />
        {searchOpen && <ChatSearchBar search={search} />}
        <SendStatusBar peer={peer} onRetry={(messageId) => messageId && retryQuietly(messageId, peer)} />
        <MessageList
          messages={messages}
          peerJid={peer}
          peerName={name}
          searchQuery={search.query}
          searchTarget={search.target}
          {...help}
        />
        <CallDock />
        {isRoom(contact) && (
          <GroupRecipientsGate key={`${account} ${peer}`} account={account} room={peer} groupName={name} />
        )}
        <NewDeviceLine account={account} chat={peer} />
        {contact.mucAbsence && <RoomAbsenceLine room={contact} reason={contact.mucAbsence} />}
        <Composer to={peer} onTrustRequired={help.onTrustRequired} />
      </div>
      {membersOpen && <GroupMembersPanel room={contact} account={account} />}
    </section>
  )
}

import { memo, type RefObject, useEffect, useRef, useState } from 'react'
import { isInSight, isOpenCabin } from '@/cabinui/chat/paneVisibility'
import { useCabinUnread } from '@/cabinui/useCabinUnread'
import { Composer } from '@/chat/composer/Composer'
import { MessageList } from '@/chat/messages/MessageList'
import { requestComposerAttach } from '@/chat/text/chatEvents'
import { rememberUnreadAnchor } from '@/chat/text/unreadAnchors'
import { GroupRecipientsGate } from '@/chat/widgets/GroupRecipientsGate'
import { NewDeviceLine } from '@/chat/widgets/NewDeviceLine'
import { conversationKey, sameBareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { onSeenMore } from '@/core/session/standing'
import { onUserBack } from '@/core/window/userAway'
import { IconButton } from '@/look/controls/IconButton'
import { onCoverChange } from '@/look/overlay/overlayStack'
import { ensureChatHistoryLoaded } from '@/xmpp/archive/chatHistoryPages'
import { tellHowFarRead } from '@/xmpp/markers/tellHowFarRead'
import { registerChatVisibility } from '@/xmpp/notify/chatVisibility'
import { onChatOpened, seesNews } from '@/xmpp/notify/notificationPolicy'
import './cabinChat.css'

const NO_MESSAGES: ChatMessage[] = []

interface CabinChatPaneProps {
  account: string
  room: string
  /** The cabin's. */
  name: string
  /** Before that, the question at the cabin's door names everybody. */
  inVoice: boolean
  /** Always the same functions: the cabin around the pane is drawn anew all the time. */
  onClose: () => void
  onOpenFullChat: () => void
}

/** The room's chat beside the people who are talking. */
export const CabinChatPane = memo(function CabinChatPane(props: CabinChatPaneProps) {
  const { account, room, name, inVoice, onClose, onOpenFullChat } = props
  const pane = useRef<HTMLElement>(null)
  // Before the list is made, which takes it.
  useState(() => {
    const unread = contactOf(room)?.unread ?? 0
    if (isOpenCabin(account, room)) rememberUnreadAnchor(room, unread)
  })
  const messages = useSession(({ jid, messages: all }) =>
    sameBareJid(jid, account) ? (all[conversationKey(account, room)] ?? NO_MESSAGES) : NO_MESSAGES,
  )
  const unread = useCabinUnread(room)
  useReading(pane, account, room, messages)
  return (
    <aside ref={pane} id="cabin-chat" className="cabin-chat" aria-label="Чат каюты">
      <header className="cabin-chat-head">
        <div>
          <h3>Чат каюты</h3>
          <bdi className="ui-cut">{name}</bdi>
        </div>
        <IconButton
          icon="attach"
          label="Прикрепить файл в чат каюты"
          title="Прикрепить файл"
          onClick={requestComposerAttach}
        />
        <IconButton
          icon="fullscreen"
          label="Открыть чат каюты в Чатах"
          title="Открыть в Чатах"
          onClick={onOpenFullChat}
        />
        <IconButton icon="close" label="Скрыть чат каюты" onClick={onClose} />
      </header>
      <div key={`${account} ${room}`} className="cabin-chat-thread">
        <MessageList messages={messages} peerJid={room} peerName={name} />
        {inVoice && <GroupRecipientsGate account={account} room={room} groupName={name} />}
        <NewDeviceLine account={account} chat={room} />
        <Composer to={room} autoFocus={false} placeholder="Сообщение в каюту…" />
      </div>
      <p className="ui-unseen" role="status">
        {unread > 0 && `Непрочитанных в каюте: ${unread}`}
      </p>
    </aside>
  )
})

/** Brings the room's history, and marks what came as read while the user really sees it. */
function useReading(
  pane: RefObject<HTMLElement | null>,
  account: string,
  room: string,
  messages: readonly ChatMessage[],
): void {
  const online = useSession(({ conn }) => conn === 'online')
  useEffect(
    () => registerChatVisibility(account, room, () => isOpenCabin(account, room) && isInSight(pane.current)),
    [pane, account, room],
  )
  useEffect(() => {
    if (online && isOpenCabin(account, room)) void ensureChatHistoryLoaded(room)
  }, [online, account, room])
  useEffect(() => {
    if (!online) return undefined
    let wanted = true
    let running = false
    const isSeen = () => wanted && isOpenCabin(account, room) && isInSight(pane.current)
    const look = async () => {
      if (running || !isSeen()) return
      running = true
      const seen = await seesNews(room)
      running = false
      if (!seen || !isSeen()) return
      onChatOpened(room)
      tellHowFarRead(room)
    }
    const again = () => void look()
    again()
    const stopWatching = [onCoverChange(again), onUserBack(again), onSeenMore((isEnd) => isEnd && again())]
    return () => {
      wanted = false
      for (const stop of stopWatching) stop()
    }
  }, [pane, online, account, room, messages])
}

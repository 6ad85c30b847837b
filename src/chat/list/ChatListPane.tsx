import { type KeyboardEvent, useEffect, useId } from 'react'
import { flushSync } from 'react-dom'
import { patchChatScreen, showListForm, useChatScreen } from '@/chat/chatScreenStore'
import { AddContactPopover } from '@/chat/list/AddContactPopover'
import { ChatRows } from '@/chat/list/ChatRows'
import { CreateRoomPopover } from '@/chat/list/CreateRoomPopover'
import { FolderTabs } from '@/chat/list/FolderTabs'
import { FoundMessages } from '@/chat/list/FoundMessages'
import { ListSeparator } from '@/chat/list/ListSeparator'
import { ListTools } from '@/chat/list/ListTools'
import { ensureSavedMessagesContact } from '@/chat/list/savedMessages'
import { SubscriptionRequests } from '@/chat/list/SubscriptionRequests'
import { usePullToRefresh } from '@/chat/list/usePullToRefresh'
import { walkRows } from '@/chat/list/walkRows'
import type { MessageHit } from '@/chat/openChat'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import type { ConnectionState } from '@/core/session/sessionState'
import { useSession } from '@/core/session/sessionStore'
import { Button } from '@/look/controls/Button'
import './list.css'

interface ChatListPaneProps {
  /** Bare JID. */
  account: string
  onOpenChat: (jid: string, hit?: MessageHit) => void
}

const CONNECTION_HINTS: Partial<Record<ConnectionState, string>> = {
  reconnecting: 'Переподключение…',
  error: 'Нет связи',
  offline: 'Не в сети',
}

const CHATS = 'button.chat-row'
const ROWS = `${CHATS}, .message-hit`

/** Enter means somebody of that name. To a text that only says it the arrows lead: its chat is another person's. */
function onKey(event: KeyboardEvent<HTMLElement>): void {
  const { key, target, currentTarget, nativeEvent } = event
  const isSearch = target instanceof HTMLInputElement && target.type === 'search' && target.value.trim() !== ''
  if (key === 'Enter' && isSearch && !nativeEvent.isComposing) currentTarget.querySelector<HTMLElement>(CHATS)?.click()
  else walkRows(event, ROWS)
}

/** Everyone and every room that one can write to, with the ways to find and sort them. */
export function ChatListPane({ account, onOpenChat }: ChatListPaneProps) {
  const conn = useSession((session) => session.conn)
  const archive = useChatScreen((screen) => screen.archiveView)
  const searching = useChatScreen((screen) => screen.listQuery.trim() !== '') // everywhere
  const addingContact = useChatScreen((screen) => screen.addContactOpen)
  const creatingRoom = useChatScreen((screen) => screen.createRoomOpen)
  const folders = useChatPrefs((prefs) => prefs.folders)
  const { armed, handlers } = usePullToRefresh()
  const rowsId = useId()
  useSavedMessages(account)
  /** The button goes with the archive: whoever has no pointer goes on at the first chat. */
  const leaveArchive = () => {
    flushSync(() => patchChatScreen({ archiveView: false }))
    document.getElementById(rowsId)?.querySelector<HTMLElement>(CHATS)?.focus({ preventScroll: true })
  }
  return (
    <aside className="chat-list" aria-label="Чаты" onKeyDown={onKey}>
      <ListSeparator account={account} />
      {conn !== 'online' && (
        <header className="chat-list-hint" role="status">
          {CONNECTION_HINTS[conn] ?? 'Соединение…'}
        </header>
      )}
      <ListTools />
      {!searching && archive && (
        <div className="chat-list-archive">
          <h2>Архив</h2>
          <Button onClick={leaveArchive}>Выход</Button>
        </div>
      )}
      {!searching && !archive && folders.length > 0 && <FolderTabs folders={folders} controls={rowsId} />}
      {addingContact && <AddContactPopover onDone={() => showListForm(null)} />}
      {creatingRoom && (
        <CreateRoomPopover
          onDone={(room) => {
            showListForm(null)
            if (room) onOpenChat(room)
          }}
        />
      )}
      <div id={rowsId} className="chat-list-rows" {...handlers}>
        {armed && <p className="chat-list-hint">Обновление…</p>}
        <SubscriptionRequests />
        <ChatRows account={account} onOpenChat={onOpenChat}>
          <FoundMessages account={account} onOpenChat={onOpenChat} />
        </ChatRows>
      </div>
    </aside>
  )
}

function useSavedMessages(account: string) {
  const online = useSession((session) => session.conn === 'online')
  const count = useSession((session) => session.contacts.length)
  useEffect(() => {
    // With the first chats, also without a line: coming later, it would push them all from under the finger.
    if (online || count > 0) ensureSavedMessagesContact(account)
  }, [online, count, account])
}

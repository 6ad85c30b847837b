import { useCallback } from 'react'
import { type MenuAnchor, patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { ChatRow } from '@/chat/list/ChatRow'
import type { MessageHit } from '@/chat/openChat'
import type { ChatFilter } from '@/core/chatprefs/chatOrder'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { isCabinRoom, sameBareJid } from '@/core/jid'
import type { Contact } from '@/core/session/contact'
import type { ConnectionState } from '@/core/session/sessionState'
import { useSession } from '@/core/session/sessionStore'
import { SearchField } from '@/look/controls/SearchField'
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

/** Everyone and every room that one can write to, with the ways to find and sort them. */
export function ChatListPane({ account, onOpenChat }: ChatListPaneProps) {
  const conn = useSession((session) => session.conn)
  const activeJid = useSession((session) => session.activeJid)
  const query = useChatScreen((screen) => screen.listQuery)
  const prefs = useChatPrefs()
  const chats = useVisibleChats(account)
  const openRow = useCallback((jid: string) => onOpenChat(jid), [onOpenChat])
  return (
    <aside className="chat-list" aria-label="Чаты">
      <div className="chat-list-tools">
        <SearchField
          label="Поиск чатов, сообщений и людей"
          placeholder="чаты, сообщения, люди"
          value={query}
          onChange={(listQuery) => patchChatScreen({ listQuery })}
        />
      </div>
      <div className="chat-list-rows">
        {chats.length === 0 && <p className="chat-list-empty">{emptyText(query)}</p>}
        {chats.map((contact) => (
          <ChatRow
            key={contact.jid}
            contact={contact}
            name={prefs.displayName(contact, account)}
            active={contact.jid === activeJid}
            saved={sameBareJid(contact.jid, account)}
            pinned={prefs.isPinned(contact.jid, contact.kind)}
            muted={prefs.isMuted(contact.jid)}
            onOpen={openRow}
            onMenu={openRowMenu}
          />
        ))}
      </div>
      {conn !== 'online' && (
        <p className="chat-list-connection" role="status">
          {CONNECTION_HINTS[conn] ?? 'Соединение…'}
        </p>
      )}
    </aside>
  )
}

const openRowMenu = (jid: string, at: MenuAnchor) => patchChatScreen({ rowMenu: { jid, ...at } })

function emptyText(query: string): string {
  if (!query.trim()) return 'Нет чатов. + контакт или # группа.'
  return query.includes('@')
    ? 'Нет в вашем круге. Людей ищем по XMPP, если вы в одном пространстве.'
    : 'Ничего не нашлось'
}

/** The chats of the chosen view that the search leaves, in the list's order. */
function useVisibleChats(account: string): Contact[] {
  const contacts = useSession((session) => session.contacts)
  const query = useChatScreen((screen) => screen.listQuery)
  const archive = useChatScreen((screen) => screen.archiveView)
  const folderId = useChatScreen((screen) => screen.folderId)
  const { folders, filterContacts } = useChatPrefs()
  const folder = folders.find(({ id }) => id === folderId)
  const view: ChatFilter = archive
    ? { type: 'archive' }
    : folder
      ? { type: 'folder', folderId: folder.id }
      : { type: 'all' }
  const chats = contacts.filter(({ jid }) => !isCabinRoom(jid))
  return filterContacts(chats, view, { q: query, meBare: account })
}

import { useCallback, useEffect, useState } from 'react'
import { type MenuAnchor, patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { ChatRow } from '@/chat/list/ChatRow'
import { ChatRowSkeletons } from '@/chat/list/ChatRowSkeletons'
import { useToday } from '@/chat/list/useToday'
import { useVisibleChats } from '@/chat/list/useVisibleChats'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { sameBareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { isLocalHistoryReady, waitForLocalHistory } from '@/xmpp/history/localHistory'

const openRowMenu = (jid: string, at: MenuAnchor) => patchChatScreen({ rowMenu: { jid, ...at } })

/** The boot cover stays at least that long. */
const HISTORY_WAIT_MS = 3000

/** Stored chats bring every row its last line and its place: drawn before, hundreds would be drawn twice. */
function useHistoryAwaited(): boolean {
  const [awaited, setAwaited] = useState(isLocalHistoryReady)
  useEffect(() => void waitForLocalHistory(HISTORY_WAIT_MS).then(() => setAwaited(true)), [])
  return awaited
}

/** The chats that the chosen view and the search leave. */
export function ChatRows({ account, onOpenChat }: { account: string; onOpenChat: (jid: string) => void }) {
  const activeJid = useSession((session) => session.activeJid)
  const connecting = useSession(({ conn }) => conn === 'connecting' || conn === 'reconnecting')
  const query = useChatScreen((screen) => screen.listQuery)
  const { displayName, isPinned, isMuted } = useChatPrefs()
  const chats = useVisibleChats(account)
  const today = useToday()
  const open = useCallback((jid: string) => onOpenChat(jid), [onOpenChat])
  if (!useHistoryAwaited()) return <ChatRowSkeletons />
  const loading = !query.trim() && chats.length <= 1 && connecting
  return (
    <>
      {chats.length === 0 && !loading && (
        <p className="chat-list-empty" role="status">
          {emptyText(query)}
        </p>
      )}
      {chats.map((contact) => (
        <ChatRow
          key={contact.jid}
          contact={contact}
          name={displayName(contact, account)}
          active={contact.jid === activeJid}
          saved={sameBareJid(contact.jid, account)}
          pinned={isPinned(contact.jid, contact.kind)}
          muted={isMuted(contact.jid)}
          onOpen={open}
          onMenu={openRowMenu}
          now={today}
        />
      ))}
      {loading && <ChatRowSkeletons />}
    </>
  )
}

function emptyText(query: string): string {
  if (!query.trim()) return 'Нет чатов. + контакт или # группа.'
  return query.includes('@')
    ? 'Нет в вашем круге. Людей ищем по XMPP, если вы в одном пространстве.'
    : 'Ничего не нашлось'
}

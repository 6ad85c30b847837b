import { type ReactNode, useCallback, useEffect, useState } from 'react'
import {
  type MenuAnchor,
  patchChatScreen,
  showListForm,
  showsAllChats,
  soughtLogin,
  useChatScreen,
} from '@/chat/chatScreenStore'
import { ChatRow } from '@/chat/list/ChatRow'
import { ChatRowSkeletons } from '@/chat/list/ChatRowSkeletons'
import { useMeantRow } from '@/chat/list/useMeantRow'
import { useStillRows } from '@/chat/list/useStillRows'
import { useToday } from '@/chat/list/useToday'
import { useChatFilter, useVisibleChats } from '@/chat/list/useVisibleChats'
import { watchForOtherChat } from '@/chat/openChat'
import type { ChatFilter } from '@/core/chatprefs/chatOrder'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { sameBareJid } from '@/core/jid'
import { nameFit } from '@/core/nameFinder'
import { showFailure } from '@/core/notify/showFailure'
import { isRoom } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'
import { useBusy } from '@/look/controls/useBusy'
import { isLocalHistoryReady, waitForLocalHistory } from '@/xmpp/history/localHistory'
import { enterGroupNamed } from '@/xmpp/rooms/createRoom'

/** The boot cover stays at least that long. */
const HISTORY_WAIT_MS = 3000

/** Stored chats bring every row its last line and its place: drawn before, hundreds would be drawn twice. */
function useHistoryAwaited(): boolean {
  const [awaited, setAwaited] = useState(isLocalHistoryReady)
  useEffect(() => void waitForLocalHistory(HISTORY_WAIT_MS).then(() => setAwaited(true)), [])
  return awaited
}

interface ChatRowsProps {
  account: string
  onOpenChat: (jid: string) => void
  /** What else the search found: it stands above the ways to somebody new, which would pass for the result. */
  children: ReactNode
}

/** The chats that the chosen view and the search leave. */
export function ChatRows({ account, onOpenChat, children }: ChatRowsProps) {
  const activeJid = useSession((session) => session.activeJid)
  const connecting = useSession(({ conn }) => conn === 'connecting' || conn === 'reconnecting')
  const query = useChatScreen((screen) => screen.listQuery)
  const isPart = useChatScreen((screen) => !showsAllChats(screen))
  const { displayName, isPinned, isMuted } = useChatPrefs()
  const view = useChatFilter()
  const chats = useStillRows(useVisibleChats(account))
  const today = useToday()
  const [focused, setFocused] = useState(activeJid)
  const [opened, setOpened] = useState(activeJid)
  if (activeJid !== opened) {
    setOpened(activeJid)
    if (activeJid) setFocused(activeJid) // a search may have opened it: Tab leads there too
  }
  const meant = useMeantRow(chats, JSON.stringify([query, view]))
  const open = useCallback((jid: string, aimed: boolean) => onOpenChat(aimed ? meant(jid) : jid), [onOpenChat, meant])
  const openMenu = useCallback(
    (jid: string, at: MenuAnchor, aimed: boolean) =>
      patchChatScreen({ rowMenu: { jid: aimed ? meant(jid) : jid, ...at } }),
    [meant],
  )
  if (!useHistoryAwaited()) return <ChatRowSkeletons />
  const stop = [focused, activeJid, chats[0]?.jid].find((jid) => chats.some((chat) => chat.jid === jid))
  const sought = query.trim()
  const loading = !sought && chats.length <= 1 && connecting
  const fits = sought ? chats.map((chat) => nameFit(displayName(chat, account), sought)) : []
  // Friends who collect for Ольга call their group so, too. Logins are Latin words.
  const exact = chats.filter((_chat, at) => fits[at] === 3)
  const areNamesakes = exact.length > 0 && !exact.some((chat) => isRoom(chat)) && /[а-яё]/i.test(sought)
  return (
    <>
      {chats.length === 0 && !loading && (
        <p className="chat-list-empty ui-hint" role="status">
          {emptyText(query, view)}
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
          tabStop={contact.jid === stop}
          onFocus={setFocused}
          onOpen={open}
          onMenu={openMenu}
          now={today}
        />
      ))}
      {loading && <ChatRowSkeletons />}
      {!loading && !isPart && chats.length === 1 && sameBareJid(chats[0]!.jid, account) && <FirstSteps />}
      {/* Whoever is told to look for "Родители" would take his "Родители 3Б" for it. */}
      {(exact.length > 0 ? areNamesakes : fits.includes(2)) && (
        <WaysIn query={sought} besideAlike onOpenChat={onOpenChat} />
      )}
      {children}
      {chats.length === 0 && sought && <WaysIn query={sought} onOpenChat={onOpenChat} />}
    </>
  )
}

interface WaysInProps {
  query: string
  /** Below chats that have the words in their names, but aren't called so. */
  besideAlike?: boolean
  onOpenChat: (jid: string) => void
}

/** Whoever isn't found may be somebody new, or a group: logins are Latin words, and few groups have such a name. */
function WaysIn({ query, besideAlike = false, onOpenChat }: WaysInProps) {
  const isLogin = useChatScreen((screen) => soughtLogin(screen) !== '')
  const [entering, watch] = useBusy()
  const enter = () => {
    const isElsewhere = watchForOtherChat()
    return watch(enterGroupNamed(query)).then((room) => {
      if (room && !isElsewhere()) onOpenChat(room)
    }, showFailure)
  }
  const ways = [
    isLogin && !besideAlike && (
      <Button key="contact" small icon="contact" className="chat-list-add" onClick={() => showListForm('contact')}>
        Добавить контакт
      </Button>
    ),
    !query.includes('@') && (
      <Button key="room" small icon="members" className="chat-list-add" busy={entering} onClick={() => void enter()}>
        Войти в группу{besideAlike && ` «${query}»`}
      </Button>
    ),
  ]
  return /[а-яё]/i.test(query) ? ways.toReversed() : ways
}

/** For somebody who has nobody to write to yet. */
const FirstSteps = () => (
  <EmptyState icon="contact" title="Пока никого" text="Добавьте человека по его логину или создайте группу.">
    <div>
      <Button kind="filled" onClick={() => showListForm('contact')}>
        Добавить контакт
      </Button>
      <Button onClick={() => showListForm('room')}>Создать группу</Button>
    </div>
  </EmptyState>
)

function emptyText(query: string, { type }: ChatFilter): string {
  if (!query.trim()) {
    if (type === 'archive') return 'В архиве пусто'
    return type === 'folder' ? 'В папке пусто' : 'Нет чатов. + контакт или # группа.'
  }
  if (query.includes('@')) return 'Нет в вашем круге. Людей ищем по XMPP, если вы в одном пространстве.'
  // From the second letter on, messages are searched too, and stand below.
  return query.trim().length < 2 ? 'Ничего не нашлось' : 'Среди чатов – ничего'
}

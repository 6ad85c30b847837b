import { memo } from 'react'
import { UnsentMark } from '@/chat/list/UnsentMark'
import type { MenuAnchor } from '@/chat/chatScreenStore'
import { ChatAvatar } from '@/chat/list/ChatAvatar'
import { ChatMark, KindMark } from '@/chat/list/ChatMark'
import { draftLine } from '@/chat/list/draftLine'
import { parsePreviewText } from '@/chat/list/previewText'
import { SAVED_MESSAGES_HINT } from '@/chat/list/savedMessages'
import { chatTimeLabel } from '@/chat/list/timeLabels'
import { isFromRefused } from '@/chat/messages/messageEncryption'
import { type Chat, isRoom } from '@/core/session/contact'
import { messagesWith } from '@/core/session/storedMessages'
import { useSettings } from '@/core/settings/settingsStore'
import { Icon } from '@/look/icons/Icon'
import { MEANT_BESIDE } from '@/look/overlay/overlayStack'
import { LevelEmblem } from '@/look/planets/LevelEmblem'
import { useFileOutbox } from '@/media/outbox/fileOutbox'
import { FROM_REFUSED } from '@/xmpp/notify/notificationTexts'

interface ChatRowProps {
  contact: Chat
  name: string
  active: boolean
  /** The chat with oneself. */
  saved: boolean
  pinned: boolean
  muted: boolean
  /** The Tab key stops at one chat; the arrows reach the others. */
  tabStop: boolean
  onFocus: (jid: string) => void
  /** `aimed`: by a pointer, at what stood there. */
  onOpen: (jid: string, aimed: boolean) => void
  onMenu: (jid: string, at: MenuAnchor, aimed: boolean) => void
  now?: number
}

const unreadBadgeText = (count: number): string => (count > 99 ? '99+' : String(count))

/** One chat of the list. The resizable list measures its parts by their classes. */
export const ChatRow = memo(function ChatRow(props: ChatRowProps) {
  const { contact, name, active, saved, pinned, muted, tabStop, onFocus, onOpen, onMenu, now } = props
  const { jid, kind, unread = 0, lastPreview = saved ? SAVED_MESSAGES_HINT : '' } = contact
  const typing = !saved && contact.chatState === 'composing'
  // Begun in the open chat, so the row is drawn anew after it.
  const draft = useFileOutbox(({ files }) => !active && !unread && draftLine(jid, files))
  const time = chatTimeLabel(contact.lastTs, now)
  const states = { active, unread: unread > 0, pinned, saved, muted }
  const marks = Object.entries(states).flatMap(([state, holds]) => (holds ? ` ${state}` : []))
  return (
    <button
      type="button"
      className={`chat-row${marks.join('')}`}
      aria-current={active || undefined}
      tabIndex={tabStop ? 0 : -1}
      {...{ [MEANT_BESIDE]: '' }} // else he would write to the chat that was open
      onFocus={() => onFocus(jid)}
      onClick={({ detail }) => onOpen(jid, detail > 0)}
      onContextMenu={(event) => {
        event.preventDefault()
        const { pointerType } = event.nativeEvent as globalThis.PointerEvent // empty for the menu key
        onMenu(jid, { x: event.clientX, y: event.clientY }, pointerType !== '')
      }}
    >
      <ChatAvatar name={name} jid={jid} saved={saved} />
      <span className="chat-row-main">
        <span className="chat-row-name">
          <KindMark kind={kind} />
          <span className="chat-row-title ui-cut">{name}</span>
          {muted && <ChatMark className="mute-mark" icon="mute" title="Без звука" />}
          {!saved && (
            <LevelEmblem className="chat-row-level" jid={jid} level={contact.profileLevel} size={24} unheard />
          )}
        </span>
        <span className="chat-row-line ui-hint">
          <span className={`chat-row-preview ui-cut${typing ? ' typing' : ''}`}>
            {typing ? (
              'печатает…'
            ) : draft ? (
              <Line text={`Черновик: ${draft}`} />
            ) : (
              <Preview jid={jid} text={lastPreview} />
            )}
          </span>
          <UnsentMark jid={jid} isRoom={isRoom(contact)} />
          {time && <span className="chat-row-time">{time}</span>}
          {unread > 0 ? (
            <span
              className={`ui-badge${muted ? ' ui-badge-muted' : ''}`}
              role="img"
              aria-label={`непрочитанных: ${unread}`}
            >
              {unreadBadgeText(unread)}
            </span>
          ) : (
            pinned && <ChatMark className="pin-mark" icon="pin" title="Закреплён" />
          )}
        </span>
      </span>
    </button>
  )
})

function Preview({ jid, text }: { jid: string; text: string }) {
  const last = messagesWith(jid).at(-1)
  const refused = useSettings(() => last && !last.retracted && isFromRefused(last))
  return refused ? FROM_REFUSED : <Line text={text} />
}

function Line({ text: preview }: { text: string }) {
  const { author, icon, text } = parsePreviewText(preview)
  if (!icon) return preview
  return (
    <>
      {author}
      <span className="chat-row-kind">
        <Icon name={icon} size={14} />
      </span>
      {text}
    </>
  )
}

import { ChatAvatar } from '@/chat/list/ChatAvatar'
import { KindMark } from '@/chat/list/ChatMark'
import type { ChatKind } from '@/core/session/contact'
import { IconButton } from '@/look/controls/IconButton'
import { LevelEmblem } from '@/look/planets/LevelEmblem'
import './header.css'

interface ChatHeaderTitleProps {
  name: string
  jid: string
  /** The chat with oneself. */
  saved: boolean
  kind: ChatKind | undefined
  status: string
  /** The status tells what the other person does right now. */
  live: boolean
  onBack: () => void
}

/** Who one is writing to, at the head of the open chat. */
export function ChatHeaderTitle({ name, jid, saved, kind, status, live, onBack }: ChatHeaderTitleProps) {
  return (
    <div className="chat-header-title">
      <IconButton className="chat-header-back" icon="arrow-left" label="Назад к списку" onClick={onBack} />
      <ChatAvatar name={name} jid={jid} saved={saved} />
      <div className="chat-header-text">
        <h2>
          <span className="chat-header-name ui-cut">
            <KindMark kind={kind} />
            {name}
          </span>
          {!saved && <LevelEmblem jid={jid} size={24} />}
        </h2>
        <p className={`ui-cut ui-hint${live ? ' live' : ''}`} title={jid}>
          {status}
        </p>
      </div>
    </div>
  )
}

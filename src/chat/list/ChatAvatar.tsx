import { Icon } from '@/look/icons/Icon'

interface ChatAvatarProps {
  name: string
  jid: string
  /** The chat with oneself. */
  saved: boolean
}

/** The round mark of a chat, in its row and in its header. */
export function ChatAvatar({ name, jid, saved }: ChatAvatarProps) {
  return (
    <span className={`avatar chat-avatar${saved ? ' chat-avatar-saved' : ''}`} aria-hidden>
      {saved ? <Icon name="star" size={22} /> : firstLetter(name || jid)}
    </span>
  )
}

const firstLetter = (text: string) => String.fromCodePoint(text.trim().codePointAt(0) ?? 63).toUpperCase()

import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { Icon } from '@/look/icons/Icon'

interface ChatAvatarProps {
  name: string
  jid: string
  /** The chat with oneself. */
  saved: boolean
}

/** The round mark of a chat, in its row and in its header. */
export function ChatAvatar({ name, jid, saved }: ChatAvatarProps) {
  if (!saved) return <ProfileAvatar name={name} jid={jid} />
  return (
    <span className="avatar avatar-saved" aria-hidden>
      <Icon name="star" size={22} />
    </span>
  )
}

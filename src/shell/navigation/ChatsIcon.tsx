import { Badge } from '@/look/controls/Badge'
import { EmblemIcon } from '@/look/icons/Icon'

export const chatsLabel = (unread: number): string => (unread > 0 ? `Чаты, непрочитанных: ${unread}` : 'Чаты')

/** The button around it has the label. */
export function ChatsIcon({ unread, size }: { unread: number; size: number }) {
  return (
    <span className="nav-chats">
      <EmblemIcon name="chat" size={size} />
      <Badge count={unread} label="непрочитанных" />
    </span>
  )
}

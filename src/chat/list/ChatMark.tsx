import type { ChatKind } from '@/core/session/contact'
import { Icon, type IconName } from '@/look/icons/Icon'

/** A small sign beside a chat's name or preview that says something by itself. */
export function ChatMark({ className, icon, title }: { className: string; icon: IconName; title: string }) {
  return (
    <span className={`chat-mark ${className}`} role="img" title={title} aria-label={title}>
      <Icon name={icon} size={14} />
    </span>
  )
}

/** Tells rooms from people. */
export function KindMark({ kind }: { kind: ChatKind | undefined }) {
  if (kind === 'group') return <ChatMark className="group-mark" icon="members" title="Группа" />
  if (kind === 'channel') return <ChatMark className="group-mark" icon="channel" title="Канал" />
  return null
}

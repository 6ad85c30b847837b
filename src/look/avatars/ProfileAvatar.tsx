import { avatarToneIndex } from '@/look/avatars/avatarTone'
import './avatars.css'

interface ProfileAvatarProps {
  name?: string
  jid?: string
  /** Without one it fills the place that the screen gives it. */
  size?: number
}

/** The first letter of a person or a room, on a tone of its own. */
export function ProfileAvatar({ name = '', jid = '', size }: ProfileAvatarProps) {
  return (
    <span
      className={`avatar avatar-profile tone-${avatarToneIndex(jid || name)}`}
      style={size ? { width: size, height: size, fontSize: Math.round(0.4 * size) } : undefined}
      aria-hidden
    >
      <span className="avatar-initial">{initialOf(name, jid)}</span>
    </span>
  )
}

function initialOf(name: string, jid: string): string {
  const [initial = '?'] = name.trim() || jid.trim()
  return initial.toUpperCase()
}

import { useState } from 'react'
import { avatarToneIndex } from '@/look/avatars/avatarTone'
import { useAvatarUrl } from '@/look/avatars/useAvatarUrl'
import './avatars.css'

interface ProfileAvatarProps {
  name?: string
  jid?: string
  /** Without one the style sheet decides. */
  size?: number
}

/** Someone's photo, or the first letter on a tone of their own. */
export function ProfileAvatar({ name = '', jid = '', size }: ProfileAvatarProps) {
  const photo = useAvatarUrl(jid)
  const [broken, setBroken] = useState<string | null>(null)
  return (
    <span
      className={`avatar avatar-profile tone-${avatarToneIndex(jid || name)}`}
      style={size ? { width: size, height: size, fontSize: Math.round(0.4 * size) } : undefined}
      aria-hidden
    >
      {photo && photo !== broken ? (
        <img src={photo} alt="" draggable={false} decoding="async" onError={() => setBroken(photo)} />
      ) : (
        <span className="avatar-initial">{initialOf(name, jid)}</span>
      )}
    </span>
  )
}

function initialOf(name: string, jid: string): string {
  const [initial = '?'] = name.trim() || jid.trim()
  return initial.toUpperCase()
}

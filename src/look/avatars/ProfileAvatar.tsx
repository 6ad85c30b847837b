import { type CSSProperties, useState } from 'react'
import { avatarToneIndex } from '@/look/avatars/avatarTone'
import { useAvatarUrl } from '@/look/avatars/useAvatarUrl'
import './avatars.css'

interface ProfileAvatarProps {
  name?: string
  jid?: string
  /** Without one the style sheet decides. */
  size?: number
  /** What the person chose for himself, in place of the tone. */
  color?: string
}

/** Someone's photo, or the first letter on a tone of their own. */
export function ProfileAvatar({ name = '', jid = '', size, color }: ProfileAvatarProps) {
  const photo = useAvatarUrl(jid)
  const [broken, setBroken] = useState<string | null>(null)
  const tone = color ? 'avatar-own-color' : `tone-${avatarToneIndex(jid || name)}`
  const measures = size ? { width: size, height: size, fontSize: Math.round(0.4 * size) } : undefined
  return (
    <span
      className={`avatar avatar-profile ${tone}`}
      style={color ? ({ ...measures, '--own-color': color } as CSSProperties) : measures}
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

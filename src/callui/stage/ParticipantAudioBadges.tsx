import { type AudioFlags, audioBadgeLabel, audioBadges } from '@/callui/stage/audioBadges'
import { Icon } from '@/look/icons/Icon'
import './stage.css'

/** Why somebody isn't heard; nothing when nothing stands in the way. */
export function ParticipantAudioBadges(flags: AudioFlags) {
  const badges = audioBadges(flags)
  if (badges.length === 0) return null
  const label = audioBadgeLabel(flags)
  return (
    <span className="participant-audio" role="img" aria-label={label} title={label}>
      {badges.map(({ icon, kind, label: reason }) => (
        <span key={kind} className={`participant-audio-badge ${kind}`} title={reason} aria-hidden>
          <Icon name={icon} size={13} />
        </span>
      ))}
    </span>
  )
}

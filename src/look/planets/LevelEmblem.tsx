import { contactByJid } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { PlanetAvatar } from '@/look/planets/PlanetAvatar'
import { planetLevel } from '@/look/planets/planetLevels'
import { planetPicture } from '@/look/planets/planetPicture'
import { useContactLevel } from '@/look/ports'
import './planets.css'

interface LevelEmblemProps {
  jid?: string
  /** What the caller knows of the level; the account's own record goes before it. */
  level?: number
  size?: number
  className?: string
  /** Heard at each name of a list, it would only be in the way. */
  unheard?: boolean
}

/** The small planet beside a name. */
export function LevelEmblem({ jid, level, size = 26, className = '', unheard }: LevelEmblemProps) {
  const recorded = useContactLevel(jid)
  const known = useSession((session) => contactByJid(session.contacts, jid)?.profileLevel)
  const planet = planetLevel(recorded ?? level ?? known ?? 1)
  const title = `Уровень ${planet.level}: ${planet.nameRu}`
  const still = planetPicture(planet)
  return (
    <span
      className={`profile-level-emblem ${className}`.trimEnd()}
      style={{ width: size, height: size }}
      title={title}
      aria-hidden={unheard}
    >
      {still ? (
        <img className="planet-avatar" src={still} width={size} height={size} alt={title} draggable={false} />
      ) : (
        <PlanetAvatar level={planet.level} size={size} title={title} />
      )}
    </span>
  )
}

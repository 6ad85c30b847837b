import { useState } from 'react'
import { useSession } from '@/core/session/sessionStore'
import { contactByJid } from '@/core/session/contactList'
import { Disclosure } from '@/look/controls/Disclosure'
import { LevelEmblem } from '@/look/planets/LevelEmblem'
import { PLANET_LEVELS, planetLevel } from '@/look/planets/planetLevels'
import { planetPicture } from '@/look/planets/planetPicture'
import { PlanetAvatar } from '@/look/planets/PlanetAvatar'
import { AvatarEditor } from '@/passport/card/AvatarEditor'
import { GrowthProgress } from '@/passport/card/GrowthProgress'
import { useAvatarEvolution } from '@/passport/levels/evolutionStore'
import './passport.css'

/** The 25 forms, drawn only when somebody wants to see them. */
function Levels({ level }: { level: number }) {
  return (
    <ol className="passport-levels" aria-label="25 уровней аватара">
      {PLANET_LEVELS.map((planet) => {
        const still = planetPicture(planet)
        return (
          <li key={planet.level} aria-current={planet.level === level ? 'step' : undefined}>
            {still ? (
              <img src={still} width={38} height={38} alt="" />
            ) : (
              <PlanetAvatar level={planet.level} size={38} />
            )}
            <span>{String(planet.level).padStart(2, '0')}</span>
            <b>{planet.nameRu}</b>
          </li>
        )
      })}
    </ol>
  )
}

interface IdentityCardProps {
  displayName: string
  domain: string
  /** Bare; empty for a guest. */
  jid: string
}

/** Who the user is here: photo, name, planet and address. */
export function IdentityCard({ displayName, domain, jid }: IdentityCardProps) {
  const evolution = useAvatarEvolution()
  const listed = useSession(({ contacts }) => contactByJid(contacts, jid)?.profileLevel)
  const { level, nameRu } = planetLevel(evolution.snapshot?.level ?? listed ?? 1)
  const [open, setOpen] = useState(false)
  return (
    <section className="passport-card">
      <AvatarEditor key={jid} name={displayName} jid={jid} />
      <div className="passport-name">
        <h1>
          {displayName || 'Без имени'} <LevelEmblem level={level} size={34} />
        </h1>
        <p aria-label="Уровень аватара">
          Уровень {level} / 25 <b>{nameRu}</b>
        </p>
      </div>
      {jid && <p className="passport-hint">Фото профиля видно вашим контактам в пространстве.</p>}
      {(jid || domain) && (
        <p className="passport-plate" title="Адрес в пространстве">
          <small>ID</small> <b>{jid || domain}</b>
        </p>
      )}
      <Disclosure icon="satellite" title="Эволюция аватара" hint="25 форм" onToggle={setOpen}>
        {open && (
          <>
            <GrowthProgress {...evolution} />
            <Levels level={level} />
          </>
        )}
      </Disclosure>
    </section>
  )
}

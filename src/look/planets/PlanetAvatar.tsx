import { useId, useMemo } from 'react'
import { planetArt } from '@/look/planets/planetArt'
import { planetLevel } from '@/look/planets/planetLevels'
import './planets.css'

interface PlanetAvatarProps {
  level: number
  size?: number
  /** Its first character is written over the body. */
  letter?: string
  title?: string
  /** Without gradients and halo. */
  flat?: boolean
}

/** The celestial body of a profile level. */
export function PlanetAvatar({ level, size = 40, letter, title, flat = false }: PlanetAvatarProps) {
  const planet = planetLevel(level)
  const label = title ?? `${planet.nameRu}, уровень ${planet.level}`
  const id = useId()
  const art = useMemo(() => ({ __html: planetArt(planet, `pl${id.replace(/[\W_]/g, '')}`, flat) }), [planet, id, flat])
  return (
    <svg
      className={`planet-avatar${flat ? ' planet-avatar-flat' : ''}`}
      width={size}
      height={size}
      viewBox="0 0 100 100"
      role="img"
      aria-label={flat ? undefined : label}
    >
      {flat && <title>{label}</title>}
      <g dangerouslySetInnerHTML={art} />
      {letter && (
        <text className="planet-letter" x={50} y={50}>
          {String.fromCodePoint(letter.codePointAt(0)!).toUpperCase()}
        </text>
      )}
    </svg>
  )
}

import { LevelEmblem } from '@/look/planets/LevelEmblem'
import { PlanetAvatar } from '@/look/planets/PlanetAvatar'
import { PLANET_LEVELS } from '@/look/planets/planetLevels'

/** All profile levels, as large as a card, a row and an emblem show them. */
export const PlanetSheet = () => (
  <section className="book-icons book-planets" id="planets">
    {PLANET_LEVELS.map(({ level, nameRu }) => (
      <div key={level} className="book-icon">
        <div>
          <PlanetAvatar level={level} size={96} />
          <PlanetAvatar level={level} size={44} />
          <LevelEmblem level={level} size={24} />
        </div>
        <div>
          <PlanetAvatar level={level} size={44} flat />
          <PlanetAvatar level={level} size={44} letter={nameRu} />
        </div>
        <small>
          {level} {nameRu}
        </small>
      </div>
    ))}
  </section>
)

/*
 * Shows one backdrop at a time, with a chip for each sky, tinted by the primary colour of the
 * selected palette.
 */
import { useState } from 'react'
import { useSettings } from '@/core/settings/settingsStore'
import { LOOK_BACKDROPS } from '@/core/theme/palettes'
import { SpaceBackdrop } from '@/look/backdrops/SpaceBackdrop'
import type { SkyId } from '@/look/backdrops/skyPictures'
import { Chip } from '@/look/controls/Chip'

/**
 * Leaves out 'plain', which also narrows id to the type of a sky.
 */
const SKIES: { id: SkyId; name: string }[] = [
  ...LOOK_BACKDROPS.flatMap(({ id, name }) => (id === 'plain' ? [] : [{ id, name }])),
  { id: 'sphere', name: 'Сфера' },
  { id: 'vortex', name: 'Вихрь' },
]

/** The skies behind the main screen, as they are drawn there. */
export function Skies() {
  const asked = new URLSearchParams(location.search).get('sky')
  // The address can choose the first sky, as in ?sky=vortex; a missing or unknown name gives
  // 'stars'. Later clicks do not change the address.
  const [sky, setSky] = useState<SkyId>(SKIES.find(({ id }) => id === asked)?.id ?? 'stars')
  const tint = useSettings(({ look }) => look.palettes[look.selected].primary)
  return (
    <section className="book-sky">
      <SpaceBackdrop workspace planet mode={sky} density={0.85} tint={tint} />
      <div className="book-line">
        {SKIES.map(({ id, name }) => (
          <Chip key={id} selected={id === sky} onClick={() => setSky(id)}>
            {name}
          </Chip>
        ))}
      </div>
    </section>
  )
}

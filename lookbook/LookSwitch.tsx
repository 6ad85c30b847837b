/*
 * Switches palette, font and motion for the whole page. The choices start from the address and
 * then live in component state. Each change builds a complete look, applies it to the root element
 * and puts it into the settings store, so styles and canvas drawings agree.
 */
import { useEffect, useState } from 'react'
import { useSettings } from '@/core/settings/settingsStore'
import { applyLook } from '@/core/theme/applyLook'
import { defaultLook, LOOK_FONTS, LOOK_PALETTES, type Look, MOTION_MODES } from '@/core/theme/palettes'
import { Chip } from '@/look/controls/Chip'

/** The program's palettes, and a light one, which only a user's own colours give. */
const LOOKS = [...LOOK_PALETTES.map(({ id, name }) => ({ id, name })), { id: 'light', name: 'Светлая' }] as const
type LookId = (typeof LOOKS)[number]['id']

/**
 * The light look has no palette of its own: it borrows the `neptune` slot and overwrites three
 * colours there. This changes the look in place, so `defaultLook()` has to give a new object each
 * time.
 */
function lookOf(id: LookId, font: string | null): Look {
  const look = defaultLook()
  look.selected = id === 'light' ? 'neptune' : id
  const palette = look.palettes[look.selected]
  if (id === 'light') Object.assign(palette, { primary: '#3a5bd0', secondary: '#2c459c', background: '#f2f4fa' })
  // With `null` or an unknown id the palette keeps its own font.
  palette.font = LOOK_FONTS.find((entry) => entry.id === font)?.id ?? palette.font
  return look
}

const query = new URLSearchParams(location.search)

/** Dresses the whole page; the address takes `look`, `font` and `motion` too, for screenshots. */
export function LookSwitch() {
  // An unknown or missing name falls back to `gold`, and likewise to `full` for motion.
  const [id, setId] = useState(LOOKS.find((look) => look.id === query.get('look'))?.id ?? 'gold')
  // `null` stands for the palette's own font; clicking the selected chip returns to it.
  const [font, setFont] = useState(query.get('font'))
  const [motion, setMotion] = useState(MOTION_MODES.find((mode) => mode.id === query.get('motion'))?.id ?? 'full')
  useEffect(() => {
    const look = lookOf(id, font)
    applyLook(document.documentElement, look, motion)
    useSettings.setState({ look, motion }) // pictures on a canvas take their colours from here
  }, [id, font, motion])
  return (
    <nav className="book-bar">
      {LOOKS.map((look) => (
        <Chip key={look.id} selected={look.id === id} onClick={() => setId(look.id)}>
          {look.name}
        </Chip>
      ))}
      <i />
      {LOOK_FONTS.map((entry) => (
        <Chip key={entry.id} selected={entry.id === font} onClick={() => setFont(entry.id === font ? null : entry.id)}>
          {entry.name}
        </Chip>
      ))}
      <i />
      {MOTION_MODES.map((mode) => (
        <Chip key={mode.id} selected={mode.id === motion} onClick={() => setMotion(mode.id)}>
          {mode.name}
        </Chip>
      ))}
    </nav>
  )
}

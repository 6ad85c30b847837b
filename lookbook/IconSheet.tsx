/*
 * Shows every emblem and icon of the glyph tables with its name, at several sizes including the
 * component's default. The names are taken from the keys of the tables, so a glyph added there
 * turns up here without a change.
 */
import { EMBLEM_GLYPHS } from '@/look/icons/emblemGlyphs'
import { ORBIT_ICON_GLYPHS } from '@/look/icons/glyphs'
import { type EmblemName, EmblemIcon, Icon, type IconName } from '@/look/icons/Icon'
import { LINE_ICON_GLYPHS } from '@/look/icons/lineGlyphs'

/**
 * Merging the tables first means that a name found in both is listed once.
 */
const names = Object.keys({ ...ORBIT_ICON_GLYPHS, ...LINE_ICON_GLYPHS }) as IconName[]
const emblems = Object.keys(EMBLEM_GLYPHS) as EmblemName[]

export function IconSheet() {
  return (
    <section className="book-icons" id="icons">
      {emblems.map((name) => (
        <div key={name} className="book-icon">
          <div>
            <EmblemIcon name={name} size={64} />
            <EmblemIcon name={name} />
          </div>
          <small>эмблема {name}</small>
        </div>
      ))}
      {names.map((name) => (
        <div key={name} className="book-icon">
          <div>
            <Icon name={name} size={48} />
            <Icon name={name} size={24} />
            <Icon name={name} />
            <Icon name={name} size={16} />
          </div>
          <small>{name}</small>
        </div>
      ))}
    </section>
  )
}

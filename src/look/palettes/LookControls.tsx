import { type CSSProperties, type ReactNode, useId } from 'react'
import { useSettings } from '@/core/settings/settingsStore'
import { parseHex, relativeLuminance } from '@/core/theme/colour'
import {
  LIGHT_GROUND,
  type Look,
  LOOK_BACKDROPS,
  LOOK_FONTS,
  LOOK_PALETTES,
  lookFont,
  MOTION_MODES,
  type Palette,
  paletteDefaults,
} from '@/core/theme/palettes'
import { Button } from '@/look/controls/Button'
import { Chip } from '@/look/controls/Chip'
import { Choice } from '@/look/controls/Choice'
import { ColourField } from '@/look/controls/ColourField'
import { Slider } from '@/look/controls/Slider'
import { Switch } from '@/look/controls/Switch'
import { LOOK_ICON_GLYPHS } from '@/look/palettes/paletteGlyphs'
import './palettes.css'

const MOTIONS = MOTION_MODES.map(({ id, name, hint }) => ({ id, label: name, hint }))

const COLOURS = [
  ['primary', 'Основной'],
  ['secondary', 'Второй'],
  ['background', 'Цвет фона'],
] as const

function Group({ title, className, children }: { title: string; className: string; children: ReactNode }) {
  const id = useId()
  return (
    <section className="look-part">
      <h4 id={id}>{title}</h4>
      <div role="group" aria-labelledby={id} className={className}>
        {children}
      </div>
    </section>
  )
}

function PaletteSwatch({ icon, palette }: { icon: keyof typeof LOOK_ICON_GLYPHS; palette: Palette }) {
  const { primary, secondary, background, gradient, angle } = palette
  const bar = gradient ? `linear-gradient(${angle}deg, ${secondary}, ${primary})` : primary
  return (
    <span className="look-swatch" style={{ background, color: primary } as CSSProperties} aria-hidden>
      <svg viewBox="0 0 24 24">{LOOK_ICON_GLYPHS[icon]}</svg>
      <i style={{ background: bar }} />
    </span>
  )
}

/** Everything that changes how the program looks. `compact`: without the colours of the theme. */
export function LookControls({ compact = false }: { compact?: boolean }) {
  const look = useSettings((settings) => settings.look)
  const motion = useSettings((settings) => settings.motion)
  const patch = useSettings((settings) => settings.patch)
  const { selected } = look
  const palette = look.palettes[selected]
  const change = (changes: Partial<Look>) => patch({ look: { ...useSettings.getState().look, ...changes } })
  const changePalette = (changes: Partial<Palette>) => {
    const { palettes } = useSettings.getState().look
    change({ palettes: { ...palettes, [selected]: { ...palettes[selected], ...changes } } })
  }
  const isLight = relativeLuminance(parseHex(palette.background)) > 0.4
  const name = LOOK_PALETTES.find(({ id }) => id === selected)?.name

  return (
    <div className="look-controls">
      <Switch
        label="Светлый вид"
        hint="Тёмные буквы на белом: виднее на солнце"
        checked={isLight}
        onChange={(light) => changePalette({ background: light ? LIGHT_GROUND : paletteDefaults(selected).background })}
      />
      <Group title="Тема" className="look-palettes">
        {LOOK_PALETTES.map(({ id, name: title, icon }) => (
          <button
            key={id}
            type="button"
            className="look-option"
            title={title}
            aria-pressed={id === selected}
            onClick={() => change({ selected: id })}
          >
            <PaletteSwatch icon={icon} palette={look.palettes[id]} />
            {title}
          </button>
        ))}
      </Group>
      <Group title="Фон приложения" className="ui-buttons">
        {LOOK_BACKDROPS.map(({ id, name: title, hint }) => (
          <Chip key={id} title={hint} selected={id === look.backdrop} onClick={() => change({ backdrop: id })}>
            {title}
          </Chip>
        ))}
      </Group>
      <Group title="Шрифт крупных надписей" className="look-fonts">
        {LOOK_FONTS.map(({ id, name: title, stack }) => (
          <button
            key={id}
            type="button"
            className="look-option"
            aria-label={`Шрифт: ${title}`}
            aria-pressed={id === palette.font}
            onClick={() => changePalette({ font: id })}
          >
            <b style={{ fontFamily: stack }}>Тремзор</b>
            {title}
          </button>
        ))}
      </Group>
      <p className="ui-hint look-note">
        Сейчас: {lookFont(palette.font).name}. Шрифт – только для заголовков и крупных цифр; текст остаётся обычным,
        чтобы читался.
      </p>
      <Choice label="Анимации" options={MOTIONS} value={motion} onChange={(id) => patch({ motion: id })} />
      {!compact && (
        <section className="look-part">
          <h4>Цвета темы «{name}»</h4>
          <div className="look-colours">
            {COLOURS.map(([key, label]) => (
              <ColourField
                key={key}
                label={label}
                value={palette[key]}
                onChange={(colour) => changePalette({ [key]: colour })}
              />
            ))}
          </div>
          <div className="look-glow">
            <span>
              Свечение <output>{palette.glow}%</output>
            </span>
            <Slider
              label="Свечение"
              aria-valuetext={`${palette.glow}%`}
              min={0}
              max={60}
              step={1}
              value={palette.glow}
              onChange={(glow) => changePalette({ glow })}
            />
          </div>
          <p className="ui-hint look-note">
            Текст и кнопки сами подтягиваются до читаемости. У каждой темы свои правки.
          </p>
          <Button icon="refresh" onClick={() => changePalette(paletteDefaults(selected))}>
            Сбросить эту тему
          </Button>
        </section>
      )}
    </div>
  )
}

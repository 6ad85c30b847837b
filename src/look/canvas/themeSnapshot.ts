import { useMemo } from 'react'
import { parseHex, type Rgb } from '@/core/theme/colour'
import { lookCssVariables, type LookVariable } from '@/core/theme/lookVariables'
import { type FontId, type Look, lookFont, type MotionMode, paletteDefaults, uiFontFamily } from '@/core/theme/palettes'
import { useSettings } from '@/core/settings/settingsStore'

interface ThemeColor {
  css: string
  rgb: Rgb
}

/** The current look for code that draws on a canvas and can't read the style sheet. */
export interface ThemeSnapshot {
  /** Id of the selected palette. */
  preset: string
  scheme: 'light' | 'dark'
  palette: Record<'black' | 'ink' | 'paper' | 'gold' | 'goldLight' | 'ok' | 'warn' | 'drop', ThemeColor> & {
    gradient: { enabled: boolean; angle: number; from: ThemeColor; to: ThemeColor; css: string }
    /** 0 to 0.6. */
    glow: number
  }
  font: { id: FontId; display: string; ui: string; decorative: boolean }
  motion: MotionMode
  /** 1, 0.5 or 0. */
  motionScale: number
}

/** Red, green and blue of a colour in hex digits or by numbers; black when it is neither. */
export function parseCssColor(text: string): Rgb {
  const [, short, long] = /^#(?:([\da-f]{3})[\da-f]?|([\da-f]{6})(?:[\da-f]{2})?)$/i.exec(text.trim()) ?? []
  if (short) return parseHex(`#${short.replaceAll(/./g, '$&$&')}`)
  if (long) return parseHex(`#${long}`)
  const [red, green, blue] = (text.match(/\d+(?:\.\d+)?/g) ?? []).map((number) => Math.round(Number(number)))
  return red === undefined || green === undefined || blue === undefined ? [0, 0, 0] : [red, green, blue]
}

const themeColor = (css: string): ThemeColor => ({ css, rgb: parseCssColor(css) })

const motionLevel = (motion: MotionMode): number => ({ full: 1, light: 0.5, off: 0 })[motion] ?? 0

export function buildThemeSnapshot(look: Pick<Look, 'selected' | 'palettes'>, motion: MotionMode): ThemeSnapshot {
  const palette = look.palettes[look.selected] ?? paletteDefaults(look.selected)
  const variables = lookCssVariables(palette)
  const colour = (name: LookVariable) => themeColor(variables[name])
  const [gold, goldLight] = [colour('--gold'), colour('--gold-light')]
  const { id, stack, decorative } = lookFont(palette.font)
  return {
    preset: look.selected,
    scheme: variables['color-scheme'] === 'light' ? 'light' : 'dark',
    palette: {
      black: colour('--black'),
      ink: colour('--ink'),
      paper: colour('--paper'),
      gold,
      goldLight,
      ok: colour('--ok'),
      warn: colour('--warn'),
      drop: colour('--drop'),
      gradient: {
        enabled: palette.gradient,
        angle: palette.angle,
        from: goldLight,
        to: gold,
        css: variables['--look-gradient'],
      },
      glow: Number(variables['--look-glow']) || 0,
    },
    font: { id, display: stack, ui: uiFontFamily(id), decorative },
    motion,
    motionScale: motionLevel(motion),
  }
}

let cached: { look: Look; motion: MotionMode; snapshot: ThemeSnapshot } | undefined

/** The same object until look or motion changes. */
export function themeSnapshot(): ThemeSnapshot {
  const { look, motion } = useSettings.getState()
  if (cached?.look !== look || cached.motion !== motion)
    cached = { look, motion, snapshot: buildThemeSnapshot(look, motion) }
  return cached.snapshot
}

/** Hears every change of look or motion. */
export const onThemeSnapshot = (listener: (snapshot: ThemeSnapshot) => void): (() => void) =>
  useSettings.subscribe((now, before) => {
    if (now.look !== before.look || now.motion !== before.motion) listener(themeSnapshot())
  })

export function useThemeSnapshot(): ThemeSnapshot {
  const look = useSettings((settings) => settings.look)
  const motion = useSettings((settings) => settings.motion)
  return useMemo(() => buildThemeSnapshot(look, motion), [look, motion])
}

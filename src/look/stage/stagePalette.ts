import { css, mix, type Rgb } from '@/core/theme/colour'
import type { ThemeSnapshot } from '@/look/canvas/themeSnapshot'

/** On a light page, silver would be lost. */
const SILVER: Record<'dark' | 'light', Rgb> = { dark: [198, 204, 219], light: [104, 116, 146] }
const CYAN: Rgb = [111, 217, 255]

/** Nine colours, from the first to the last. */
const stageColorSteps = (from: Rgb, to: Rgb): string[] =>
  Array.from({ length: 9 }, (_, step) => css(mix(from, to, step / 8)))

export interface StagePalette {
  accent: Rgb
  secondary: Rgb
  paper: Rgb
  silver: Rgb
  background: Rgb
  /** Nine steps each: the planet's far and near side, and the line that sweeps over it. */
  surface: { far: string[]; near: string[]; scan: string[] }
}

export function stagePalette({ palette, scheme }: ThemeSnapshot): StagePalette {
  const silver = SILVER[scheme]
  const [accent, paper] = [palette.gold.rgb, palette.paper.rgb]
  return {
    accent,
    secondary: palette.goldLight.rgb,
    paper,
    silver,
    background: palette.black.rgb,
    surface: {
      far: stageColorSteps(silver, accent),
      near: stageColorSteps(paper, accent),
      scan: stageColorSteps(paper, CYAN),
    },
  }
}

import { contrastRatio, mix, type Rgb, WHITE } from '@/core/theme/colour'

/** What the dancers take from the look. */
export interface DancePalette {
  gold: Rgb
  goldLight: Rgb
  paper: Rgb
  /** How strong lights are, 0 to 1: on a light page they are dark clouds. */
  lights: number
}

export type FigureColors = Record<'rod' | 'outline' | 'seam' | 'ink' | 'cheek' | 'shell' | 'letters', Rgb>

/** Colours are dark on a light page, which also shines through the tag: with less contrast its small letters drown. */
const CLEAR_LETTERS = 7

/** The robot keeps a skin of its own, tinted by the palette. */
export function figureColors({ gold, goldLight }: Pick<DancePalette, 'gold' | 'goldLight'>): FigureColors {
  const ink = mix([34, 24, 42], gold, 0.18)
  const shell = mix([245, 239, 249], goldLight, 0.7)
  return {
    rod: mix([213, 194, 226], goldLight, 0.54),
    outline: mix([255, 255, 255], goldLight, 0.42),
    seam: mix([118, 90, 128], gold, 0.35),
    ink,
    cheek: mix([220, 141, 175], gold, 0.35),
    shell,
    letters: contrastRatio(shell, ink) < CLEAR_LETTERS ? WHITE : shell,
  }
}

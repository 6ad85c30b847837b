import { mix, type Rgb } from '@/core/theme/colour'

/** What the dancers take from the look. */
export interface DancePalette {
  gold: Rgb
  goldLight: Rgb
  paper: Rgb
  /** How strong lights are, 0 to 1: on a light page they are dark clouds. */
  lights: number
}

export type FigureColors = Record<'rod' | 'outline' | 'seam' | 'ink' | 'cheek' | 'shell', Rgb>

/** The robot keeps a skin of its own, tinted by the palette. */
export const figureColors = ({ gold, goldLight }: Pick<DancePalette, 'gold' | 'goldLight'>): FigureColors => ({
  rod: mix([213, 194, 226], goldLight, 0.54),
  outline: mix([255, 255, 255], goldLight, 0.42),
  seam: mix([118, 90, 128], gold, 0.35),
  ink: mix([34, 24, 42], gold, 0.18),
  cheek: mix([220, 141, 175], gold, 0.35),
  shell: mix([245, 239, 249], goldLight, 0.7),
})

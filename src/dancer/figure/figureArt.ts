import { css } from '@/core/theme/colour'
import { drawBackPortrait } from '@/dancer/figure/backPortrait'
import type { FigureColors } from '@/dancer/figure/figureColors'
import { createNameTags, type NameTags } from '@/dancer/figure/nameTag'
import { robotSeamPath } from '@/look/robot/robotShape'

/** What all figures of a picture share, made anew only with the palette. */
export interface FigureArt {
  inks: Record<keyof FigureColors, string>
  portrait: OffscreenCanvas | undefined
  tags: NameTags
  seam: Path2D
  /** The parts of the head above and below its seam. */
  crown: Path2D
  jaw: Path2D
}

/** @param ratio pixels of the canvas for each CSS pixel */
export function createFigureArt(colors: FigureColors, ratio: number): FigureArt {
  const names = Object.keys(colors) as (keyof FigureColors)[]
  const inks = Object.fromEntries(names.map((name) => [name, css(colors[name])])) as FigureArt['inks']
  return {
    inks,
    portrait: drawBackPortrait(inks.ink),
    tags: createNameTags(inks, ratio),
    seam: new Path2D(robotSeamPath),
    crown: new Path2D(`${robotSeamPath}L170 88V0H50V88Z`),
    jaw: new Path2D(`${robotSeamPath}L170 88V120H50V88Z`),
  }
}

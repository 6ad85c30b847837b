import { charactersOf } from '@/core/charactersOf'
import type { FigureColors } from '@/dancer/figure/figureColors'

/** A name in its pill, drawn once. Sizes are in units of the figure. */
interface NameTag {
  picture: OffscreenCanvas
  width: number
  height: number
  /** The pixels for each CSS pixel and unit that it was drawn for. */
  unit: number
}

export type NameTags = (name: string, unit: number) => NameTag | undefined

const LONGEST = 16
const WIDEST = 68

/** By whole characters: half an emoji is none. */
export function shortName(name: string): string {
  const characters = charactersOf(name)
  return characters.length > LONGEST ? `${characters.slice(0, LONGEST - 1).join('')}…` : name
}

/** About as high as small print on the screen, however small the figure. */
export const tagFontSize = (unit: number): number => Math.max(3.75, Math.min(24, 9.5 / unit))

/** Whatever people call themselves stays inside the pill: it is squeezed, and cut off at the rim. */
function drawNameTag(
  name: string,
  unit: number,
  ratio: number,
  inks: Record<keyof FigureColors, string>,
): NameTag | undefined {
  const picture = new OffscreenCanvas(1, 1)
  const pen = picture.getContext('2d')
  if (!pen) return undefined
  const size = tagFontSize(unit)
  const scale = unit * ratio
  const font = `600 ${size * scale}px system-ui, sans-serif`
  pen.font = font
  const text = shortName(name)
  const width = Math.min(WIDEST, pen.measureText(text).width / scale + 7)
  const height = size + 3
  const line = Math.max(0.38, 0.7 / unit)
  picture.width = Math.ceil((width + line) * scale)
  picture.height = Math.ceil((height + line) * scale)
  pen.translate((line / 2) * scale, (line / 2) * scale)
  pen.beginPath()
  pen.roundRect(0, 0, width * scale, height * scale, (height / 2) * scale)
  pen.fillStyle = inks.ink
  pen.fill()
  pen.strokeStyle = inks.outline
  pen.lineWidth = line * scale
  pen.stroke()
  pen.clip()
  pen.font = font
  pen.textAlign = 'center'
  pen.textBaseline = 'middle'
  pen.fillStyle = inks.letters
  pen.fillText(text, (width / 2) * scale, (height / 2 + 0.04 * size) * scale, (width - 5) * scale)
  return { picture, width: picture.width / scale, height: picture.height / scale, unit }
}

/** Measuring and setting letters in every frame would cost more than the figure. */
export function createNameTags(inks: Record<keyof FigureColors, string>, ratio: number): NameTags {
  const made = new Map<string, NameTag>()
  return (name, unit) => {
    const kept = made.get(name)
    if (kept && Math.abs(kept.unit / unit - 1) < 0.08) return kept
    const tag = drawNameTag(name, unit, ratio, inks)
    if (tag) made.set(name, tag)
    return tag
  }
}

/** Red, green and blue, each a whole number from 0 to 255. */
export type Rgb = readonly [red: number, green: number, blue: number]

export const DARK_TEXT: Rgb = [12, 14, 19]
export const LIGHT_TEXT: Rgb = [240, 238, 231]
export const BLACK: Rgb = [0, 0, 0]
export const WHITE: Rgb = [255, 255, 255]

/** Reads "#" and six hex digits. */
export function parseHex(colour: string): Rgb {
  const value = Number.parseInt(colour.slice(1), 16)
  return [(value >> 16) & 255, (value >> 8) & 255, value & 255]
}

export const channels = (colour: Rgb): string => colour.join(', ')
export const css = (colour: Rgb): string => `rgb(${channels(colour)})`

/** `from` at 0, `to` at 1. */
export function mix(from: Rgb, to: Rgb, part: number): Rgb {
  const channel = (i: 0 | 1 | 2) => Math.round(from[i] + (to[i] - from[i]) * part)
  return [channel(0), channel(1), channel(2)]
}

/** As WCAG 2 defines it, from 0 to 1. */
export function relativeLuminance(colour: Rgb): number {
  const [red, green, blue] = colour.map((value) => {
    const share = value / 255
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

/** From 1 to 21. */
export function contrastRatio(a: Rgb, b: Rgb): number {
  const [darker, lighter] = [relativeLuminance(a), relativeLuminance(b)].sort((x, y) => x - y) as [number, number]
  return (lighter + 0.05) / (darker + 0.05)
}

/** What text needs to be readable. */
export const READABLE = 4.5

/** Moves a colour toward another until it is readable on every ground; it ends as that other one at the latest. */
export function raiseContrast(colour: Rgb, grounds: readonly Rgb[], toward: Rgb): Rgb {
  let current = colour
  for (let step = 1; step <= 20 && grounds.some((ground) => contrastRatio(current, ground) < READABLE); step++)
    current = mix(colour, toward, step / 20)
  return current
}

/** Letters of 5 × 5 dots; the space is three wide. */
const DOT_GLYPHS: Record<string, readonly string[]> = {
  T: ['11111', '00100', '00100', '00100', '00100'],
  R: ['11110', '10001', '11110', '10010', '10001'],
  E: ['11111', '10000', '11110', '10000', '11111'],
  M: ['10001', '11011', '10101', '10001', '10001'],
  Z: ['11111', '00010', '00100', '01000', '11111'],
  O: ['01110', '10001', '10001', '10001', '01110'],
  I: ['11111', '00100', '00100', '00100', '11111'],
  ' ': ['000', '000', '000', '000', '000'],
}

/** The centres of a text's dots in a box of this size. A letter without a glyph is drawn as "I". */
export function layoutDotTitle(text: string, width: number, height: number): { x: number; y: number }[] {
  const letters = Array.from(text.toUpperCase())
  const cell = Math.min(14, Math.max(7, Math.floor(width / (6.2 * letters.length))))
  const gap = 1.15 * cell
  const left = (width - (5 * cell * letters.length + gap * (letters.length - 1))) / 2
  const top = (height - 5 * cell) / 2
  return letters.flatMap((letter, k) =>
    (DOT_GLYPHS[letter] ?? DOT_GLYPHS.I!).flatMap((row, r) =>
      Array.from(row).flatMap((dot, q) =>
        dot === '1' ? [{ x: left + k * (5 * cell + gap) + (q + 0.5) * cell, y: top + (r + 0.5) * cell }] : [],
      ),
    ),
  )
}

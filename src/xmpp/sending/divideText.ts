/** A message of this size still fits into one frame when encrypted, also for a large group. */
const PART_BYTES = 20_000

/** Where to divide, best first: between paragraphs, lines, words. */
const GAPS = [/\n\s*\n/g, /\n/g, /\s+/g]

/** The last gap in the second half, so that no part gets too short. */
function lastGap(text: string): { start: number; end: number } | undefined {
  for (const gap of GAPS) {
    const found = [...text.matchAll(gap)].findLast(({ index }) => index >= text.length / 2)
    if (found) return { start: found.index, end: found.index + found[0].length }
  }
  return undefined
}

/** The start of the character at that position. One that is longer than a whole part is cut after all. */
function characterStart(text: string, place: number): number {
  const around = text.slice(0, place + 100)
  return new Intl.Segmenter().segment(around).containing(place)?.index || place
}

/** Divides a text into several messages, none too long for one frame. The gaps between them are dropped. */
export function divideText(text: string): string[] {
  const room = new Uint8Array(PART_BYTES)
  const parts: string[] = []
  let rest = text
  while (rest) {
    const { read } = new TextEncoder().encodeInto(rest, room)
    const gap = read < rest.length ? lastGap(rest.slice(0, read + 1)) : undefined
    const end = read === rest.length ? read : (gap?.start ?? characterStart(rest, read))
    parts.push(rest.slice(0, end))
    rest = gap ? rest.slice(gap.end).replace(/^\s*\n/, '') : rest.slice(end)
  }
  return parts.filter((part) => part.trim())
}

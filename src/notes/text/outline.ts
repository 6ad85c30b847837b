import { maskCode } from '@/notes/text/codeMask'

export interface OutlineEntry {
  text: string
  level: number
  /** Of the heading's line. */
  start: number
  end: number
}

/** A heading's text without the "#" that may close it. By hand: a pattern would try every blank of a long line. */
export function headingText(text: string): string {
  const trimmed = text.trimEnd()
  let end = trimmed.length
  while (trimmed[end - 1] === '#') end--
  const closed = end < trimmed.length && (end === 0 || /[ \t]/.test(trimmed[end - 1]!))
  return (closed ? trimmed.slice(0, end) : trimmed).trim()
}

export function noteOutline(text: string): OutlineEntry[] {
  const entries: OutlineEntry[] = []
  let mask: Uint8Array | undefined
  for (let start = 0; start < text.length;) {
    const feed = text.indexOf('\n', start)
    const next = feed < 0 ? text.length : feed + 1
    const end = feed < 0 ? text.length : text[feed - 1] === '\r' && feed > start ? feed - 1 : feed
    const [, indent, marks] = /^( {0,3})(#{1,6})[ \t]/.exec(text.slice(start, start + 11)) ?? []
    if (marks) {
      const at = start + indent!.length
      const heading = headingText(text.slice(at + marks.length, end))
      if (heading && !(mask ??= maskCode(text))[at]) entries.push({ text: heading, level: marks.length, start, end })
    }
    start = next
  }
  return entries
}

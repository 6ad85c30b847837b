import { backtickRunEnd, inlineCodeSpans, isEscapedAt, maskCodeBlocks } from '@/notes/text/codeMask'

/** `[[Target]]` in a text. */
export interface WikiLink {
  /** Of the opening brackets. */
  start: number
  /** After the closing ones. */
  end: number
  targetStart: number
  targetEnd: number
  target: string
}

/** Titles, paths and targets are compared by this. */
export const linkKey = (text: string): string => text.normalize('NFC').trim().toLowerCase()

/** Square brackets or control characters, which no target may have. */
export const cannotBeLinked = (text: string): boolean => /[[\]]|(?![\u0080-\u009F])\p{Cc}/u.test(text)

export function parseWikiLinks(text: string): WikiLink[] {
  const links: WikiLink[] = []
  if (!text.includes('[[')) return links
  const blocks = maskCodeBlocks(text)
  const partners = inlineCodeSpans(text, blocks)
  // Remembered from step to step: a text of open brackets alone would be searched to its end for each of them.
  let closing = -1
  let feed = -1
  for (let at = 0; at < text.length;) {
    if (blocks[at]) {
      at++
      continue
    }
    const char = text[at]
    if (char === '`' && !isEscapedAt(text, at)) {
      const end = backtickRunEnd(text, at, blocks)
      const partner = partners.get(at)
      at = partner === undefined ? end : partner + (end - at)
      continue
    }
    if (char !== '[' || text[at + 1] !== '[' || isEscapedAt(text, at)) {
      at++
      continue
    }
    const inner = at + 2
    if (closing < inner) closing = text.indexOf(']]', inner)
    if (closing < 0) break
    if (feed < inner) feed = (text.indexOf('\n', inner) + 1 || text.length + 1) - 1
    if (feed < closing) {
      at = feed + 1
      continue
    }
    const content = text.slice(inner, closing)
    const target = content.trim()
    const bare = text[at - 1] !== '[' && text[closing + 2] !== ']'
    if (target && bare && !cannotBeLinked(content)) {
      const targetStart = inner + content.length - content.trimStart().length
      links.push({ start: at, end: closing + 2, targetStart, targetEnd: targetStart + target.length, target })
    }
    at = closing + 2
    while (text[at] === ']') at++
  }
  return links
}

/** Gives links other targets; the blanks in their brackets stay. */
export function rewriteLinkTargets(
  body: string,
  links: readonly WikiLink[],
  newTarget: (target: string) => string | undefined,
): { body: string; changed: number } {
  let written = ''
  let from = 0
  let changed = 0
  for (const { target, targetStart, targetEnd } of links) {
    const next = newTarget(target)
    if (next === undefined || next === target) continue
    written += body.slice(from, targetStart) + next
    from = targetEnd
    changed++
  }
  return { body: changed ? written + body.slice(from) : body, changed }
}

/* Which characters of a note are code: those hold no links, tags or headings. A mask has one flag for each character. */

type CodeMask = Uint8Array

/** Most notes hold none, and needn't be masked for their tags. */
export const mayHoldCode = (text: string): boolean => /[`\t]|~~~| {4}/.test(text)

/** Whether a backslash takes the character's meaning away. */
export function isEscapedAt(text: string, position: number): boolean {
  let at = position
  while (at > 0 && text[at - 1] === '\\') at--
  return (position - at) % 2 === 1
}

/** The line's text without quote marks, indent and one list mark. */
const stripQuoteMarkers = (line: string): string => line.replace(/^(?: {0,3}> ?)+/, '')
const stripContainerMarkers = (line: string): string =>
  stripQuoteMarkers(line).replace(/^ {0,3}(?:(?:[-+*]|\d+[.)]) {1,4})?/, '')

/** Fenced and indented blocks. */
export function maskCodeBlocks(text: string): CodeMask {
  const mask = new Uint8Array(text.length)
  let fence: { mark: string; length: number } | undefined
  for (let start = 0; start < text.length;) {
    const feed = text.indexOf('\n', start)
    const next = feed < 0 ? text.length : feed + 1
    const line = text.slice(start, feed < 0 ? next : feed).replace(/\r$/, '')
    const [, run = '', info = ''] = /^(`{3,}|~{3,})(.*)$/s.exec(stripContainerMarkers(line)) ?? []
    if (fence) {
      mask.fill(1, start, next)
      if (run[0] === fence.mark && run.length >= fence.length && !info.trim()) fence = undefined
    } else if (run && !(run[0] === '`' && info.includes('`'))) {
      mask.fill(1, start, next)
      fence = { mark: run[0]!, length: run.length }
    } else if (/^(?: {4}|\t)/.test(stripQuoteMarkers(line))) mask.fill(1, start, next)
    start = next
  }
  return mask
}

/** The end of the run of backticks that starts here. */
export function backtickRunEnd(text: string, start: number, blocks: CodeMask): number {
  let end = start
  while (text[end] === '`' && !blocks[end]) end++
  return end
}

/** For each run of backticks that opens a span: where the run begins that closes it. */
export function inlineCodeSpans(text: string, blocks: CodeMask): Map<number, number> {
  const partners = new Map<number, number>()
  /** By length: the nearest run to the right. */
  const nearest = new Map<number, number>()
  if (!text.includes('`')) return partners
  for (let at = text.length - 1; at >= 0; at--) {
    if (blocks[at]) {
      nearest.clear()
      continue
    }
    if (text[at] !== '`') continue
    const end = at + 1
    while (at > 0 && text[at - 1] === '`' && !blocks[at - 1]) at--
    const partner = nearest.get(end - at)
    if (partner !== undefined) partners.set(at, partner)
    nearest.set(end - at, at)
  }
  return partners
}

/** Blocks and inline code. */
export function maskCode(text: string): CodeMask {
  const blocks = maskCodeBlocks(text)
  const partners = inlineCodeSpans(text, blocks)
  if (partners.size === 0) return blocks
  const mask = blocks.slice()
  for (let at = text.indexOf('`'); at >= 0; at = text.indexOf('`', at)) {
    if (blocks[at] || isEscapedAt(text, at)) {
      at++
      continue
    }
    const end = backtickRunEnd(text, at, blocks)
    const partner = partners.get(at)
    if (partner === undefined) {
      at = end
      continue
    }
    const closed = partner + (end - at)
    mask.fill(1, at, closed)
    at = closed
  }
  return mask
}

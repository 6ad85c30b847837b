import { backtickRunEnd, isEscapedAt, maskCode } from '@/notes/text/codeMask'
import { parseWikiLinks, type WikiLink } from '@/notes/text/wikiLinks'
import { safeExternalUrl } from '@/notes/reader/safeExternalUrl'

/** A piece of formatted text. Plain text is a text. */
export type Inline =
  | string
  | { kind: 'wiki'; target: string }
  | { kind: 'link'; label: string; url: string }
  | { kind: 'code'; text: string }
  | { kind: 'strong' | 'emphasis'; content: readonly Inline[] }

const READER_MAX_INLINE = 8000
const MAX_DEPTH = 3
/** Inline text has none. */
const NO_BLOCKS = new Uint8Array()

interface MarkdownLink {
  end: number
  label: string
  /** Nothing when it isn't safe to open. */
  url: string | undefined
  image: boolean
}

function markdownLinks(text: string, code: Uint8Array): Map<number, MarkdownLink> {
  const links = new Map<number, MarkdownLink>()
  for (const match of text.matchAll(/\[([^[\]\r\n]{0,512})\]\(([^()\r\n]{1,4096})\)/g)) {
    const at = match.index
    if (code[at] || isEscapedAt(text, at)) continue
    const image = text[at - 1] === '!' && !isEscapedAt(text, at - 1)
    links.set(image ? at - 1 : at, {
      end: at + match[0].length,
      label: match[1]!,
      url: safeExternalUrl(match[2]!),
      image,
    })
  }
  return links
}

const isBlank = (char: string | undefined) => char !== undefined && /\s/.test(char)

/** Formats ranges of one text. What it makes is bounded for the whole text. */
export class InlineFormatter {
  private readonly text: string
  private readonly code: Uint8Array
  /** Emphasis neither begins nor ends in code and wiki links. */
  private readonly closed: Uint8Array
  private readonly wikiLinks: ReadonlyMap<number, WikiLink>
  private readonly links: ReadonlyMap<number, MarkdownLink>
  private budget = READER_MAX_INLINE

  constructor(text: string) {
    this.text = text
    this.code = maskCode(text)
    this.closed = this.code.slice()
    const wikiLinks = parseWikiLinks(text)
    for (const { start, end } of wikiLinks) this.closed.fill(1, start, end)
    this.wikiLinks = new Map(wikiLinks.map((link) => [link.start, link]))
    this.links = markdownLinks(text, this.code)
  }

  format(from: number, to: number, depth = 0): Inline[] {
    const pieces: Inline[] = []
    let plain = ''
    const add = (piece: Inline) => {
      if (plain) pieces.push(plain)
      plain = ''
      pieces.push(piece)
      this.budget--
    }
    for (let at = from; at < to;) {
      if (this.budget <= 0) {
        plain += this.text.slice(at, to)
        break
      }
      const found = this.elementAt(at, to, depth)
      if (!found) plain += this.text[at++]!
      else {
        if (typeof found.piece === 'string') plain += found.piece
        else add(found.piece)
        at = found.end
      }
    }
    if (plain) pieces.push(plain)
    return pieces
  }

  private elementAt(at: number, to: number, depth: number): { piece: Inline; end: number } | undefined {
    const { text } = this
    const wiki = this.wikiLinks.get(at)
    if (wiki && wiki.end <= to) return { piece: { kind: 'wiki', target: wiki.target }, end: wiki.end }
    if (this.code[at]) return text[at] === '`' && !isEscapedAt(text, at) ? this.codeAt(at, to) : undefined
    const link = this.links.get(at)
    if (link && link.end <= to) {
      const { end, label, url, image } = link
      return { piece: url && !image ? { kind: 'link', label, url } : text.slice(at, end), end }
    }
    const char = text[at]!
    if (char === '\\' && at + 1 < to && /[\\`*_[\]{}()#+\-.!>]/.test(text[at + 1]!))
      return { piece: text[at + 1]!, end: at + 2 }
    return char === '*' || char === '_' ? this.emphasisAt(at, to, depth) : undefined
  }

  private codeAt(at: number, to: number): { piece: Inline; end: number } | undefined {
    const { text } = this
    const runEnd = backtickRunEnd(text, at, NO_BLOCKS)
    for (let start = text.indexOf('`', runEnd); start >= 0 && start < to; start = text.indexOf('`', start)) {
      const end = backtickRunEnd(text, start, NO_BLOCKS)
      if (end - start === runEnd - at && end <= to)
        return { piece: { kind: 'code', text: text.slice(runEnd, start) }, end }
      start = end
    }
    return undefined
  }

  private emphasisAt(at: number, to: number, depth: number): { piece: Inline; end: number } | undefined {
    const { text } = this
    if (this.closed[at] || depth >= MAX_DEPTH) return undefined
    const char = text[at]!
    if (char === '_' && /[\p{L}\p{N}]/u.test(text[at - 1] ?? '')) return undefined
    const marker = text[at + 1] === char ? char + char : char
    const start = at + marker.length
    if (start >= to || isBlank(text[start])) return undefined
    let close = text.indexOf(marker, start)
    while (close >= 0 && close < to && (this.closed[close] || isEscapedAt(text, close)))
      close = text.indexOf(marker, close + 1)
    if (close <= start || close + marker.length > to || isBlank(text[close - 1])) return undefined
    const content = this.format(start, close, depth + 1)
    return { piece: { kind: marker.length === 2 ? 'strong' : 'emphasis', content }, end: close + marker.length }
  }
}

import { type Inline, InlineFormatter } from '@/notes/reader/markdownInline'
import { headingText } from '@/notes/text/outline'

export interface ListItem {
  /** A box to tick; nothing when it is an ordinary item. */
  done?: boolean
  content: readonly Inline[]
}

export type Block =
  | { kind: 'code'; text: string }
  | { kind: 'heading'; level: 1 | 2 | 3 | 4 | 5 | 6; start: number; content: readonly Inline[] }
  /** `first`: the number of an ordered list's first item. */
  | { kind: 'list'; first?: number; items: readonly ListItem[] }
  | { kind: 'quote'; lines: readonly (readonly Inline[])[] }
  /** `goesOn`: the next block belongs to the same paragraph. */
  | { kind: 'paragraph'; content: readonly Inline[]; goesOn?: boolean }

const READER_MAX_CHARS = 200_000
const READER_MAX_BLOCKS = 2000

interface Line {
  text: string
  start: number
  end: number
  next: number
}

function splitLines(text: string): Line[] {
  const lines: Line[] = []
  for (let start = 0; start < text.length;) {
    const feed = text.indexOf('\n', start)
    const next = feed < 0 ? text.length : feed + 1
    let end = feed < 0 ? text.length : feed
    if (feed > start && text[feed - 1] === '\r') end--
    lines.push({ text: text.slice(start, end), start, end, next })
    start = next
  }
  return lines
}

function matchFence(line: string): string | undefined {
  const [, run, rest] = /^ {0,3}(`{3,}|~{3,})(.*)$/s.exec(line) ?? []
  return run && !(run[0] === '`' && rest!.includes('`')) ? run : undefined
}

const closesFence = (line: string, opening: string): boolean => {
  const [, run] = /^ {0,3}(`{3,}|~{3,})[ \t]*$/.exec(line) ?? []
  return run !== undefined && run[0] === opening[0] && run.length >= opening.length
}

/** The mark of a heading with the blanks before its text. */
const matchHeading = (line: string) => /^( {0,3}(#{1,6}))(?:[ \t]|$)/.exec(line)
const isIndented = (line: string) => /^(?: {4}|\t)/.test(line)
const matchQuote = (line: string) => /^ {0,3}> ?/.exec(line)
const matchListItem = (line: string) => /^ {0,3}(?:(\d{1,9})[.)]|[-+*])[ \t]+/.exec(line)

const beginsBlock = ({ text }: Line): boolean =>
  !text.trim() ||
  isIndented(text) ||
  Boolean(matchHeading(text) || matchFence(text) || matchListItem(text) || matchQuote(text))

class BlockReader {
  readonly blocks: Block[] = []
  private at = 0
  private readonly text: string
  private readonly lines: readonly Line[]
  private readonly inline: InlineFormatter

  constructor(text: string) {
    this.text = text
    this.lines = splitLines(text)
    this.inline = new InlineFormatter(text)
  }

  /** Where the text goes on that wasn't formatted. */
  read(): number {
    while (this.at < this.lines.length && this.blocks.length < READER_MAX_BLOCKS) {
      const line = this.lines[this.at]!
      if (line.text.trim()) this.blocks.push(this.block(line))
      else this.at++
    }
    return this.lines[this.at]?.start ?? this.text.length
  }

  /** The following lines that belong to the block, this one first. */
  private take(belongs: (line: Line) => boolean, limit = Infinity): Line[] {
    const taken: Line[] = []
    for (let line = this.lines[this.at]; line && taken.length < limit && belongs(line); line = this.lines[this.at]) {
      taken.push(line)
      this.at++
    }
    return taken
  }

  private block(line: Line): Block {
    const fence = matchFence(line.text)
    if (fence) return this.fenced(fence)
    if (isIndented(line.text)) {
      const lines = this.take(({ text }) => isIndented(text))
      return { kind: 'code', text: lines.map(({ text }) => text.replace(/^(?: {4}|\t)/, '')).join('\n') }
    }
    const heading = matchHeading(line.text)
    if (heading) {
      this.at++
      return this.heading(line, heading[1]!.length, heading[2]!.length as 1)
    }
    const item = matchListItem(line.text)
    if (item) return this.list(item[1])
    if (matchQuote(line.text)) return this.quote()
    const [first, ...rest] = this.take((next) => next === line || !beginsBlock(next))
    return { kind: 'paragraph', content: this.inline.format(first!.start, (rest.at(-1) ?? first!).end) }
  }

  private fenced(opening: string): Block {
    const start = this.lines[this.at++]!.next
    this.take((line) => !closesFence(line.text, opening))
    const closing = this.lines[this.at]
    if (closing) this.at++
    return { kind: 'code', text: this.text.slice(start, closing?.start) }
  }

  private heading({ text, start }: Line, marked: number, level: 1): Block {
    const rest = text.slice(marked)
    const from = start + marked + (rest.length - rest.trimStart().length)
    return { kind: 'heading', level, start, content: this.inline.format(from, from + headingText(rest).length) }
  }

  private list(number: string | undefined): Block {
    const ordered = number !== undefined
    const lines = this.take(({ text }) => {
      const item = matchListItem(text)
      return item !== null && (item[1] !== undefined) === ordered
    }, READER_MAX_BLOCKS)
    const items = lines.map(({ text, start, end }): ListItem => {
      const from = matchListItem(text)![0].length
      const box = /^\[([ xX])\][ \t]+/.exec(text.slice(from, from + 64))
      const content = this.inline.format(start + from + (box?.[0].length ?? 0), end)
      return box ? { done: box[1] !== ' ', content } : { content }
    })
    return { kind: 'list', ...(ordered && { first: Number(number) }), items }
  }

  private quote(): Block {
    const lines: Inline[][] = []
    let parts = 0
    for (const { text, start, end } of this.take((line) => matchQuote(line.text) !== null)) {
      if (parts >= 8000) continue
      const content = this.inline.format(start + matchQuote(text)![0].length, end)
      parts += content.length + 1
      lines.push(content)
    }
    return { kind: 'quote', lines }
  }
}

/** A note's text as blocks, and what is left of a very long one. */
export function formatMarkdown(body: string): { blocks: readonly Block[]; rest: string } {
  const reader = new BlockReader(body.slice(0, READER_MAX_CHARS))
  const end = reader.read()
  return { blocks: reader.blocks, rest: body.slice(end) }
}

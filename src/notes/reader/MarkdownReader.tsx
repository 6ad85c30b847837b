import { createElement, Fragment, memo, type ReactNode, useEffect, useMemo, useState } from 'react'
import { type Block, formatMarkdown, type ListItem } from '@/notes/reader/markdownBlocks'
import type { Inline } from '@/notes/reader/markdownInline'

interface ReaderProps {
  body: string
  /** A link to another note was pressed. */
  onWikiLink: (target: string) => void
}

function openOutside(url: string): void {
  try {
    window.open(url, '_blank', 'noopener,noreferrer')
  } catch {
    // nothing opens, and nothing is lost
  }
}

function renderInline(pieces: readonly Inline[], onWikiLink: ReaderProps['onWikiLink']): ReactNode[] {
  return pieces.map((piece, index) => {
    if (typeof piece === 'string') return piece
    switch (piece.kind) {
      case 'wiki':
        return (
          <button key={index} type="button" className="notes-link" onClick={() => onWikiLink(piece.target)}>
            {piece.target}
          </button>
        )
      case 'link':
        return (
          <button
            key={index}
            type="button"
            className="notes-link notes-link-out"
            title={piece.url}
            aria-label={`Открыть ссылку: ${piece.url}`}
            onClick={() => openOutside(piece.url)}
          >
            {piece.label || piece.url}
          </button>
        )
      case 'code':
        return <code key={index}>{piece.text}</code>
      case 'strong':
        return <strong key={index}>{renderInline(piece.content, onWikiLink)}</strong>
      default:
        return <em key={index}>{renderInline(piece.content, onWikiLink)}</em>
    }
  })
}

const Item = memo(function Item({ item, onWikiLink }: { item: ListItem; onWikiLink: ReaderProps['onWikiLink'] }) {
  const content = renderInline(item.content, onWikiLink)
  if (item.done === undefined) return <li>{content}</li>
  return (
    <li className="notes-task">
      <input
        type="checkbox"
        checked={item.done}
        disabled
        aria-label={item.done ? 'Задача выполнена' : 'Задача не выполнена'}
      />
      <span>{content}</span>
    </li>
  )
})

const BlockView = memo(function BlockView({
  block,
  onWikiLink,
}: {
  block: Block
  onWikiLink: ReaderProps['onWikiLink']
}) {
  switch (block.kind) {
    case 'code':
      return (
        <pre>
          <code>{block.text}</code>
        </pre>
      )
    case 'heading': {
      const id = `syn-heading-${block.start}`
      return createElement(`h${block.level}`, { id }, ...renderInline(block.content, onWikiLink))
    }
    case 'list': {
      const items = block.items.map((item, index) => <Item key={index} item={item} onWikiLink={onWikiLink} />)
      return block.first === undefined ? <ul>{items}</ul> : <ol start={block.first}>{items}</ol>
    }
    case 'quote':
      return (
        <blockquote>
          {block.lines.map((line, index) => (
            <Fragment key={index}>
              {index > 0 && <br />}
              {renderInline(line, onWikiLink)}
            </Fragment>
          ))}
        </blockquote>
      )
    default:
      return <p className={block.goesOn ? 'notes-part' : undefined}>{renderInline(block.content, onWikiLink)}</p>
  }
})

/** Lines drawn in one go: a long note grows by as many at a time, and the page answers in between. */
const PORTION = 300

/** Pieces of a paragraph that are laid out without a noticeable wait. */
const LONG_PARAGRAPH = 1000

/** Of a paragraph with thousands of links the browser lays out the parts in view, also when the column changes. */
function inParts(block: Block): Block[] {
  if (block.kind !== 'paragraph' || block.content.length <= LONG_PARAGRAPH) return [block]
  const parts: Inline[][] = []
  let part: Inline[] = []
  for (const piece of block.content) {
    if (part.length === 0) parts.push(part)
    part.push(piece)
    const endsWord = typeof piece === 'string' && /\s$/.test(piece)
    if (part.length >= (endsWord ? PORTION : 2 * PORTION)) part = []
  }
  return parts.map((content, index) => ({ kind: 'paragraph', content, goesOn: index < parts.length - 1 }))
}

function linesOf(block: Block): number {
  if (block.kind === 'list') return block.items.length
  if (block.kind === 'quote') return block.lines.length
  return block.kind === 'paragraph' && block.goesOn ? PORTION : 1
}

function firstLines(block: Block, count: number): Block {
  if (linesOf(block) <= count) return block
  if (block.kind === 'list') return { ...block, items: block.items.slice(0, count) }
  return block.kind === 'quote' ? { ...block, lines: block.lines.slice(0, count) } : block
}

/** The blocks as far as they are drawn by now; all of them after a while. */
function useGrowingBlocks(blocks: readonly Block[]): readonly Block[] {
  const [grown, setGrown] = useState({ blocks, lines: PORTION })
  const lines = grown.blocks === blocks ? grown.lines : PORTION
  const drawn = useMemo(() => {
    const beginning: Block[] = []
    let left = lines
    for (const block of blocks) {
      if (left <= 0) return beginning
      beginning.push(firstLines(block, left))
      left -= linesOf(block)
    }
    return left < 0 ? beginning : blocks
  }, [blocks, lines])
  useEffect(() => {
    if (drawn === blocks) return undefined
    const timer = setTimeout(() => setGrown({ blocks, lines: lines + PORTION }))
    return () => clearTimeout(timer)
  }, [blocks, drawn, lines])
  return drawn
}

/** A note as its text means it. HTML and pictures stay text. */
export const MarkdownReader = memo(function MarkdownReader({ body, onWikiLink }: ReaderProps) {
  const { blocks, rest } = useMemo(() => {
    const formatted = formatMarkdown(body)
    return { ...formatted, blocks: formatted.blocks.flatMap(inParts) }
  }, [body])
  const drawn = useGrowingBlocks(blocks)
  return (
    <article className="notes-reader" aria-label="Чтение заметки">
      {drawn.map((block, index) => (
        <BlockView key={index} block={block} onWikiLink={onWikiLink} />
      ))}
      {drawn === blocks && rest.trim() && (
        <>
          <p role="status">Большой документ – оставшаяся часть показана как исходный текст.</p>
          <pre>{rest}</pre>
        </>
      )}
    </article>
  )
})

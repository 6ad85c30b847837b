import { createElement, Fragment, memo, type ReactNode, useMemo } from 'react'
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

function Item({ item, onWikiLink }: { item: ListItem; onWikiLink: ReaderProps['onWikiLink'] }) {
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
}

function BlockView({ block, onWikiLink }: { block: Block; onWikiLink: ReaderProps['onWikiLink'] }) {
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
      return <p>{renderInline(block.content, onWikiLink)}</p>
  }
}

/** A note as its text means it. HTML and pictures stay text. */
export const MarkdownReader = memo(function MarkdownReader({ body, onWikiLink }: ReaderProps) {
  const { blocks, rest } = useMemo(() => formatMarkdown(body), [body])
  return (
    <article className="notes-reader" aria-label="Чтение заметки">
      {blocks.map((block, index) => (
        <BlockView key={index} block={block} onWikiLink={onWikiLink} />
      ))}
      {rest.trim() && (
        <>
          <p role="status">Большой документ – оставшаяся часть показана как исходный текст.</p>
          <pre>{rest}</pre>
        </>
      )}
    </article>
  )
})

/*
 * Shows the chosen note with buttons to open it or put it in the centre, and below them its
 * connections with the words around the link. It keeps no state: the caller supplies the
 * connections already cut to a limit and raises that limit on `onMore`.
 */
import { Button } from '@/look/controls/Button'
import type { GraphConnection, LinkExcerpt } from '@/notes/graph/graphConnections'
import type { GraphNode } from '@/notes/graph/graphModel'

interface SelectedNoteProps {
  node: GraphNode
  connections: readonly GraphConnection[]
  /**
   * True when the note has more connections than the ones passed in.
   */
  hasMore: boolean
  isCentre: boolean
  /**
   * With an excerpt, the note that holds the link is opened at that link. For an incoming link
   * this is the other note, for an outgoing one the chosen note itself.
   */
  onOpen: (id: string, selection?: LinkExcerpt) => void
  onCentre: () => void
  onMore: () => void
}

/** What the chosen note is linked with, in the words that link it. */
export function SelectedNote(props: SelectedNoteProps) {
  const { node, connections, hasMore, isCentre, onOpen, onCentre, onMore } = props
  return (
    <aside className="notes-selected" aria-label="Выбранная заметка">
      <h3>{node.title}</h3>
      <div className="ui-buttons">
        <Button small kind="filled" onClick={() => onOpen(node.id)}>
          Открыть заметку
        </Button>
        {!isCentre && (
          <Button small onClick={onCentre}>
            В центр
          </Button>
        )}
      </div>
      {connections.map(({ node: other, outgoing, excerpt }) => (
        <button
          key={other.id}
          type="button"
          className="notes-jump"
          onClick={() => (excerpt ? onOpen(excerpt.id, excerpt) : onOpen(other.id))}
        >
          <span>
            {outgoing ? '→ ' : '← '}
            {other.title}
          </span>
          {excerpt && <small>{excerpt.text}</small>}
        </button>
      ))}
      {hasMore && (
        <Button small kind="plain" onClick={onMore}>
          Ещё связи
        </Button>
      )}
    </aside>
  )
}

/*
 * Lists the notes linked with a given one, in either direction, and finds for each the passage
 * that holds the link. Neighbours come from the graph model, passages from the note bodies.
 */
import type { GraphModel, GraphNode } from '@/notes/graph/graphModel'
import type { Note } from '@/notes/store/vaultFormat'
import { factsOf } from '@/notes/text/noteFacts'
import { resolveNoteTarget, type TitleIndex } from '@/notes/text/titleIndex'

/** A link with the words around it. */
export interface LinkExcerpt {
  /** Of the note that holds it. */
  id: string
  /**
   * `start` and `end` are positions in the full body, not in the shortened `text`.
   */
  start: number
  end: number
  text: string
}

function linkExcerpt(source: Note | undefined, targetId: string, index: TitleIndex): LinkExcerpt | undefined {
  const link =
    source &&
    factsOf(source).links.find(({ target }) => {
      const resolution = resolveNoteTarget(index, target)
      return resolution.kind === 'resolved' && resolution.id === targetId
    })
  if (!link) return undefined
  const { start, end } = link
  // A link at 100–110 gives the text from 55 to 175. Near the start, `Math.max` matters, since
  // `slice` counts a negative position from the end.
  const text = source.body
    .slice(Math.max(0, start - 45), end + 65)
    .replace(/\s+/g, ' ')
    .trim()
  return { id: source.id, start, end, text }
}

export interface GraphConnection {
  node: GraphNode
  outgoing: boolean
  excerpt: LinkExcerpt | undefined
}

/** What a note is linked with; `limit` of them. */
export function connectionsOf(
  { nodes, neighbors }: GraphModel,
  notes: ReadonlyMap<string, Note>,
  index: TitleIndex,
  id: string,
  limit: number,
): GraphConnection[] {
  const links = new Set(nodes.get(id)?.links)
  return [...(neighbors.get(id) ?? [])].slice(0, limit).map((other) => {
    // Notes that link both ways appear once, as outgoing.
    const outgoing = links.has(other)
    const excerpt = outgoing ? linkExcerpt(notes.get(id), other, index) : linkExcerpt(notes.get(other), id, index)
    return { node: nodes.get(other)!, outgoing, excerpt }
  })
}

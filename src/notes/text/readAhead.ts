import type { Note } from '@/notes/store/vaultFormat'
import { factsOf } from '@/notes/text/noteFacts'

/** Longer notes are few, and would hold up the page by themselves. */
const LONG = 10_000

/** Reads what the first search, link or new title asks of all notes, while nobody waits. The answer ends it. */
export function readAhead(notes: readonly Note[]): () => void {
  if (!('requestIdleCallback' in window)) return () => {}
  let at = 0
  const read = (deadline: IdleDeadline) => {
    for (; at < notes.length && deadline.timeRemaining() > 1; at++) {
      const note = notes[at]!
      if (note.body.length <= LONG) factsOf(note).readForSearches()
    }
    if (at < notes.length) next = requestIdleCallback(read)
  }
  let next = requestIdleCallback(read)
  return () => cancelIdleCallback(next)
}

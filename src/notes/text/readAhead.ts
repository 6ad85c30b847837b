import { nextTask } from '@/core/nextTask'
import type { Note } from '@/notes/store/vaultFormat'
import { factsOf } from '@/notes/text/noteFacts'

/** Longer notes are few, and would hold up the page by themselves. */
const LONG = 10_000
/** An idle moment may be offered for longer, but a key press would wait for its end. */
const PORTION_MS = 10

const endOfPortion = () => performance.now() + PORTION_MS

/** Reads what the first search, link or new title asks of all notes, while nobody waits. The answer ends it. */
export function readAhead(notes: readonly Note[]): () => void {
  if (!('requestIdleCallback' in window)) return () => {}
  let at = 0
  const read = (deadline: IdleDeadline) => {
    const end = endOfPortion()
    for (; at < notes.length && deadline.timeRemaining() > 1 && performance.now() < end; at++) {
      const note = notes[at]!
      if (note.body.length <= LONG) factsOf(note).readForSearches()
    }
    if (at < notes.length) next = requestIdleCallback(read)
  }
  let next = requestIdleCallback(read)
  return () => cancelIdleCallback(next)
}

/** Reads what a search for words looks at, for somebody who waits for it and may go on typing. */
export async function readForSearch(notes: readonly Note[], isWanted: () => boolean): Promise<void> {
  let end = endOfPortion()
  for (const note of notes) {
    factsOf(note).readForSearch()
    if (performance.now() < end) continue
    await nextTask()
    if (!isWanted()) return
    end = endOfPortion()
  }
}

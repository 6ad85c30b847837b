/*
 * Finds the notes that fit what was typed for a link, best matches first, and offers to create one
 * when the title is still free. Notes are compared by link key, and the note being edited is left
 * out.
 */
import type { Note } from '@/notes/store/vaultFormat'
import { factsOf } from '@/notes/text/noteFacts'
import { isLinkableTitle, linkFormFor } from '@/notes/text/renameNote'
import { buildTitleIndex } from '@/notes/text/titleIndex'
import { linkKey } from '@/notes/text/wikiLinks'

export interface LinkSuggestion {
  title: string
  /** Nothing: a note to create. */
  id?: string
  folder?: string
  /** No name leads to it alone. */
  ambiguous?: boolean
}

const MOST_NOTES = 6

export function linkSuggestions(notes: readonly Note[], editedId: string, typed: string): LinkSuggestion[] {
  const query = typed.trim()
  const key = linkKey(query)
  const index = buildTitleIndex(notes)
  // For the key "plan", a title key "plan" ranks 0, "plan b" 1 and "my plan" 2; a match in the
  // path also ranks 2. Rank 3 has no list in `ranked`, so such a note is dropped.
  const rank = (note: Note) => {
    const { titleKey, path } = factsOf(note)
    if (titleKey === key) return 0
    if (titleKey.startsWith(key)) return 1
    return titleKey.includes(key) || linkKey(path ?? '').includes(key) ? 2 : 3
  }
  const ranked: Note[][] = [[], [], []]
  for (const note of notes) if (note.id !== editedId && isLinkableTitle(note.title)) ranked[rank(note)]?.push(note)
  const suggestions: LinkSuggestion[] = ranked
    .flat()
    .slice(0, MOST_NOTES)
    .map((note) => ({
      id: note.id,
      title: note.title,
      folder: note.folder,
      ambiguous: linkFormFor(index, note) === undefined,
    }))
  // Added after the cut to MOST_NOTES, so it is never crowded out and the list can hold seven
  // entries.
  if (!index.has(key) && isLinkableTitle(query)) suggestions.push({ title: query })
  return suggestions
}

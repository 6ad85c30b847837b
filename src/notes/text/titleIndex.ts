import type { Note } from '@/notes/store/vaultFormat'
import { factsOf } from '@/notes/text/noteFacts'
import { byUnits } from '@/notes/text/tags'
import { linkKey } from '@/notes/text/wikiLinks'

/** From each name that notes answer to, to their ids. */
export type TitleIndex = ReadonlyMap<string, readonly string[]>

export type Resolution =
  | { kind: 'resolved'; id: string }
  | { kind: 'ambiguous'; ids: readonly string[] }
  | { kind: 'missing' }

const indexes = new WeakMap<readonly Note[], TitleIndex>()

/** Titles needn't be unique: a path tells notes of one title apart. */
export function buildTitleIndex(notes: readonly Note[]): TitleIndex {
  const known = indexes.get(notes)
  if (known) return known
  const index = new Map<string, string[]>()
  for (const note of notes)
    for (const key of factsOf(note).names) {
      const ids = index.get(key)
      if (ids) ids.push(note.id)
      else index.set(key, [note.id])
    }
  for (const ids of index.values()) if (ids.length > 1) ids.sort(byUnits)
  indexes.set(notes, index)
  return index
}

export function resolveNoteTarget(index: TitleIndex, target: string): Resolution {
  const ids = index.get(linkKey(target)) ?? []
  if (ids.length === 0) return { kind: 'missing' }
  return ids.length === 1 ? { kind: 'resolved', id: ids[0]! } : { kind: 'ambiguous', ids }
}

/** The other notes that a path would name too. */
export function pathHolders(index: TitleIndex, path: string, exceptId: string, barePath: boolean): string[] {
  const keys = [`${path}.md`, ...(barePath ? [path] : [])].map(linkKey)
  const ids = new Set(keys.flatMap((key) => index.get(key) ?? []))
  ids.delete(exceptId)
  return [...ids].toSorted(byUnits)
}

import { isRevision, type Note, normalizeNoteFolder } from '@/notes/store/vaultFormat'
import { factsOf, notePath } from '@/notes/text/noteFacts'
import { byUnits } from '@/notes/text/tags'
import { buildTitleIndex, pathHolders, resolveNoteTarget, type TitleIndex } from '@/notes/text/titleIndex'
import { cannotBeLinked, linkKey, rewriteLinkTargets } from '@/notes/text/wikiLinks'

type Refusal =
  | 'missing-note'
  | 'invalid-title'
  | 'duplicate-title'
  | 'invalid-folder'
  | 'duplicate-path'
  | 'invalid-revision'

type NoteChange =
  | {
      ok: true
      notes: readonly Note[]
      changedIds: readonly string[]
      rewrittenLinks: number
      /** Links that several notes answer to, and that still have the old name. */
      ambiguousIncoming: number
    }
  | { ok: false; reason: Refusal; conflictingIds?: readonly string[] }

/** By a link's key: the target that it gets. */
type Replacements = ReadonlyMap<string, string>

const unchanged = (notes: readonly Note[]): NoteChange => ({
  ok: true,
  notes,
  changedIds: [],
  rewrittenLinks: 0,
  ambiguousIncoming: 0,
})

/** A title that a link can hold. */
export const isLinkableTitle = (title: string): boolean => title.trim() !== '' && !cannotBeLinked(title)

/** Changes a note and the links that named it alone. */
function rewriteIncomingLinks(
  notes: readonly Note[],
  changed: Note,
  change: Pick<Note, 'title'> | Pick<Note, 'folder'>,
  before: TitleIndex,
  replacements: Replacements,
  now: number,
): NoteChange {
  if (!isRevision(now)) return { ok: false, reason: 'invalid-revision' }
  const changedIds: string[] = []
  let rewrittenLinks = 0
  let ambiguousIncoming = 0
  let refused = false
  const newTarget = (target: string) => {
    const next = replacements.get(linkKey(target))
    if (next === undefined) return undefined
    const resolution = resolveNoteTarget(before, target)
    if (resolution.kind === 'ambiguous') ambiguousIncoming++
    return resolution.kind === 'resolved' && resolution.id === changed.id ? next : undefined
  }
  const next = notes.map((note) => {
    const rewritten = rewriteLinkTargets(note.body, factsOf(note).links, newTarget)
    if (rewritten.changed === 0 && note !== changed) return note
    const updated = Math.max(now, note.updated + 1)
    refused ||= !isRevision(note.updated) || !isRevision(updated)
    changedIds.push(note.id)
    rewrittenLinks += rewritten.changed
    return { ...note, body: rewritten.body, updated, ...(note === changed && change) }
  })
  if (refused) return { ok: false, reason: 'invalid-revision' }
  return { ok: true, notes: next, changedIds, rewrittenLinks, ambiguousIncoming }
}

export function renameNote(notes: readonly Note[], id: string, newTitle: string, now = Date.now()): NoteChange {
  const note = notes.find((other) => other.id === id)
  if (!note) return { ok: false, reason: 'missing-note' }
  const title = newTitle.trim()
  if (!isLinkableTitle(title)) return { ok: false, reason: 'invalid-title' }
  if (title === note.title) return unchanged(notes)

  const index = buildTitleIndex(notes)
  const oldPath = notePath(note)
  const newPath = notePath({ ...note, title })
  const holders = new Set(index.get(linkKey(title)))
  if (newPath) for (const holder of pathHolders(index, newPath, id, Boolean(note.folder))) holders.add(holder)
  holders.delete(id)
  if (holders.size > 0) return { ok: false, reason: 'duplicate-title', conflictingIds: [...holders].toSorted(byUnits) }

  const replacements = new Map<string, string>()
  if (oldPath) {
    replacements.set(linkKey(oldPath), newPath ?? title)
    replacements.set(linkKey(`${oldPath}.md`), newPath ? `${newPath}.md` : title)
  }
  replacements.set(linkKey(note.title), title)
  return rewriteIncomingLinks(notes, note, { title }, index, replacements, now)
}

export function moveNote(notes: readonly Note[], id: string, newFolder: string, now = Date.now()): NoteChange {
  const note = notes.find((other) => other.id === id)
  if (!note) return { ok: false, reason: 'missing-note' }
  const folder = normalizeNoteFolder(newFolder)
  if (folder === undefined) return { ok: false, reason: 'invalid-folder' }
  if (folder === (note.folder ?? '')) return unchanged(notes)

  const index = buildTitleIndex(notes)
  const moved = { ...note, folder }
  const oldPath = notePath(note)
  const newPath = notePath(moved)
  const conflictingIds = newPath ? pathHolders(index, newPath, id, folder !== '') : []
  if (conflictingIds.length > 0) return { ok: false, reason: 'duplicate-path', conflictingIds }

  const replacements = new Map<string, string>()
  if (oldPath && newPath) {
    const after = resolveNoteTarget(buildTitleIndex(notes.map((other) => (other === note ? moved : other))), newPath)
    // Links by the bare title go on resolving.
    if (note.folder) replacements.set(linkKey(oldPath), after.kind === 'resolved' ? newPath : `${newPath}.md`)
    replacements.set(linkKey(`${oldPath}.md`), `${newPath}.md`)
  }
  return rewriteIncomingLinks(notes, note, { folder: folder || undefined }, index, replacements, now)
}

/** The first of a note's names that leads to it alone; nothing when none does. */
export function linkFormFor(index: TitleIndex, note: Note): string | undefined {
  const path = notePath(note)
  return [note.title, ...(path ? [path, `${path}.md`] : [])].find((form) => {
    const resolution = resolveNoteTarget(index, form)
    return isLinkableTitle(form) && resolution.kind === 'resolved' && resolution.id === note.id
  })
}

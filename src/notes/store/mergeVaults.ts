import type { Note, NotesVault, TrashedNote } from '@/notes/store/vaultFormat'

type Version = Note & { deletedAt?: number }

export const sameVersion = (a: Version, b: Version): boolean =>
  a.title === b.title && a.body === b.body && a.updated === b.updated && (a.folder || '') === (b.folder || '')

/** 16 digits that stand for one version of a note, the same on every device. */
function noteFingerprint({ id, title, body, updated, folder }: Note): string {
  const text = JSON.stringify(folder ? [id, title, body, updated, folder] : [id, title, body, updated])
  let first = 2_166_136_261
  let second = 2_654_435_769
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    first = Math.imul(first ^ code, 16_777_619)
    second = Math.imul(second ^ code, 2_246_822_507)
  }
  return [first, second].map((hash) => (hash >>> 0).toString(16).padStart(8, '0')).join('')
}

/** Adds copies of versions that would be lost, under ids that nobody has. */
export function conflictCopies(taken: Set<string>) {
  return <T extends Version>(list: Map<string, T>, version: T): void => {
    const base = `${version.id.slice(0, 80)}:conflict:${noteFingerprint(version)}`
    const copy = { ...version, title: `${version.title} (конфликт)` }
    for (let attempt = 0; ; attempt++) {
      const id = attempt ? `${base}:${attempt}` : base
      const known = list.get(id)
      if (known && sameVersion(known, copy) && known.deletedAt === copy.deletedAt) return
      if (taken.has(id)) continue
      taken.add(id)
      list.set(id, { ...copy, id })
      return
    }
  }
}

/** What a note says, under whichever id and title its copies have. */
const saying = ({ id, title, body }: Note) =>
  JSON.stringify([id.slice(0, 80).split(':conflict:', 1)[0], title.replace(/( \(конфликт\))+$/, ''), body])

/**
 * Merges a backup into the vault. What a note says and the newer one doesn't goes into the trash, as of today: the backup
 * may be wanted for just that, or come from another device, while this one's note was edited here.
 */
export function mergeBackup(current: NotesVault, backup: NotesVault, now = Date.now()): NotesVault {
  const merged = mergeVaults(current, backup)
  const all = [...merged.notes, ...merged.trash]
  const said = new Set(all.map(saying))
  const trash = new Map<string, TrashedNote>()
  const keepCopy = conflictCopies(new Set(all.map(({ id }) => id)))
  for (const note of [...backup.notes, ...current.notes])
    if (!said.has(saying(note))) keepCopy(trash, { ...note, deletedAt: Math.max(now, note.updated) })
  return { ...merged, trash: [...trash.values(), ...merged.trash] }
}

/** Makes one vault of two. Of a true conflict both versions stay, one of them as a copy. */
export function mergeVaults(a: NotesVault, b: NotesVault): NotesVault {
  const keepCopy = conflictCopies(new Set([a.notes, b.notes, a.trash, b.trash].flat().map(({ id }) => id)))

  const live = new Map<string, Note>()
  for (const note of [...a.notes, ...b.notes]) {
    const kept = live.get(note.id)
    if (!kept || note.updated > kept.updated) live.set(note.id, note)
    else if (note.updated === kept.updated && !sameVersion(note, kept)) keepCopy(live, note)
  }

  const trash = new Map<string, TrashedNote>()
  for (const entry of [...a.trash, ...b.trash]) {
    const kept = trash.get(entry.id)
    if (!kept) trash.set(entry.id, entry)
    else if (entry.deletedAt > kept.deletedAt) {
      trash.set(entry.id, entry)
      // The later deletion may not have seen the newest text.
      if (kept.updated >= entry.updated && !sameVersion(kept, entry)) keepCopy(trash, kept)
    } else if ((entry.deletedAt === kept.deletedAt || entry.updated >= kept.updated) && !sameVersion(entry, kept))
      keepCopy(trash, entry)
  }

  for (const [id, entry] of trash) {
    const note = live.get(id)
    if (!note) continue
    if (entry.deletedAt >= note.updated) {
      live.delete(id)
      if (note.updated >= entry.updated && !sameVersion(note, entry))
        keepCopy(trash, { ...note, deletedAt: entry.deletedAt })
    } else {
      trash.delete(id)
      if (note.updated === entry.updated && !sameVersion(note, entry)) keepCopy(trash, entry)
    }
  }

  return { v: 1, notes: [...live.values()], trash: [...trash.values()].toSorted((x, y) => y.deletedAt - x.deletedAt) }
}

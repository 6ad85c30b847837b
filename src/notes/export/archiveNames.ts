import { withoutEnd } from '@/core/withoutEnd'
import { type Note, normalizeNoteFolder } from '@/notes/store/vaultFormat'

const NAME_LENGTH = 80

/** A name that every system takes. */
function safeName(name: string): string {
  const oneLine = name
    .normalize('NFC')
    .replace(/(?:[\\/:*?"<>|#[\]]|\p{Cc})+/gu, '_')
    .replace(/\s+/g, ' ')
    .replace(/^[. ]+/, '')
  let kept = ''
  for (const char of withoutEnd(oneLine, '. ')) {
    if (kept.length + char.length > NAME_LENGTH) break
    kept += char
  }
  kept = kept.trim() || 'без названия'
  return /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i.test(kept) ? `_${kept}` : kept
}

/** A name ending in ".md" that nobody in `used` has; it joins them. */
function noteFileName(name: string, used: Set<string>): string {
  const safe = safeName(name)
  let fileName = `${safe}.md`
  for (let count = 2; used.has(fileName.toLowerCase()); count++) fileName = `${safe} (${count}).md`
  used.add(fileName.toLowerCase())
  return fileName
}

/** Where each note lies in an archive. */
export function archiveNames(notes: readonly Note[]): ReadonlyMap<Note, string> {
  const folders = new Map<string, string>([['', '']])
  /** By archive folder: the names in it. A note may be called like the folder beside it. */
  const used = { folders: new Map<string, Set<string>>(), files: new Map<string, Set<string>>() }
  const usedIn = (folder: string, kind: keyof typeof used): Set<string> => {
    const names = used[kind].get(folder) ?? new Set<string>()
    used[kind].set(folder, names)
    return names
  }
  const folderOf = ({ folder }: Note) => normalizeNoteFolder(folder) ?? ''

  for (const note of notes) {
    let path = ''
    for (const part of folderOf(note).split('/')) {
      const parent = path
      path = parent ? `${parent}/${part}` : part
      if (folders.has(path)) continue
      const place = folders.get(parent)!
      const name = noteFileName(part, usedIn(place, 'folders')).slice(0, -'.md'.length)
      usedIn(place, 'files').add(name.toLowerCase())
      folders.set(path, place ? `${place}/${name}` : name)
    }
  }
  return new Map(
    notes.map((note) => {
      const place = folders.get(folderOf(note))!
      const name = noteFileName(note.title, usedIn(place, 'files'))
      return [note, place ? `${place}/${name}` : name]
    }),
  )
}

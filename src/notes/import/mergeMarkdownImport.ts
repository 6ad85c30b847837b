import { newNote, nextNoteTimestamp } from '@/notes/store/noteChanges'
import { isRevision, type Note, normalizeNoteFolder, type NotesVault, validateVault } from '@/notes/store/vaultFormat'
import { linkKey } from '@/notes/text/wikiLinks'

export const IMPORT_MAX_FILES = 5000
export const IMPORT_MAX_FILE_BYTES = 4 * 1024 * 1024
export const IMPORT_MAX_TOTAL_BYTES = 32 * 1024 * 1024

export const isMarkdownFile = (name: string): boolean => /\.(?:md|markdown)$/i.test(name)

export interface ImportSource {
  /** Below what was picked. */
  path: string
  /** Nothing when the file is no text in UTF-8. */
  body: string | undefined
  /** When the file was changed, in ms. */
  updated?: number
}

export const importConflictTexts = {
  'invalid-path': 'Путь не поддерживается',
  'unsupported-file': 'Формат не поддерживается',
  'duplicate-source': 'Повторяющийся путь',
  'ambiguous-existing': 'Несколько совпадений',
  'different-folder': 'Заметка уже в другой папке',
  'different-content': 'Заметка с таким названием отличается',
  'trashed-note': 'Заметка в корзине',
  'source-too-large': 'Слишком большой файл',
  'too-many-sources': 'Слишком много файлов',
  'total-too-large': 'Слишком большой набор',
  'invalid-vault': 'Проверьте состояние хранилища',
  'revision-limit': 'Не удалось обновить версию заметки',
} as const
type ImportConflict = keyof typeof importConflictTexts

export interface ImportResult {
  vault: NotesVault
  added: number
  placed: number
  unchanged: number
  skipped: number
  /** An empty path: the whole set. */
  conflicts: readonly { path: string; reason: ImportConflict }[]
}

/** Texts are the same whatever their line ends are. */
const normalizeImportText = (text: string): string => text.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n')
const contentKey = (title: string, text: string): string => JSON.stringify([linkKey(title), normalizeImportText(text)])
const placeKey = (title: string, folder = ''): string =>
  JSON.stringify([linkKey(title), folder.normalize('NFC').toLowerCase()])

interface ReadSource {
  path: string
  title: string
  folder: string
  body: string
  updated: number | undefined
  content: string
  place: string
  bytes: number
}

function readSource({ path, body, updated }: ImportSource): ReadSource | ImportConflict {
  const normal = normalizeNoteFolder(path)
  if (!normal) return 'invalid-path'
  if (!isMarkdownFile(normal) || body === undefined) return 'unsupported-file'
  const slash = normal.lastIndexOf('/')
  const title = normal.slice(slash + 1).replace(/\.[^.]+$/, '')
  if (!title.trim()) return 'invalid-path'
  const bytes = new TextEncoder().encode(body).length
  if (bytes > IMPORT_MAX_FILE_BYTES) return 'source-too-large'
  const folder = normal.slice(0, Math.max(0, slash))
  return { path, title, folder, body, updated, content: contentKey(title, body), place: placeKey(title, folder), bytes }
}

/** Adds each value to the group of its key. */
function groupsOf<T, G>(items: readonly T[], keyOf: (item: T) => string, valueOf: (item: T) => G): Map<string, Set<G>> {
  const groups = new Map<string, Set<G>>()
  for (const item of items) {
    const key = keyOf(item)
    groups.set(key, (groups.get(key) ?? new Set()).add(valueOf(item)))
  }
  return groups
}

const keyOfNote = ({ title, body }: Note) => contentKey(title, body)

/** The vault while files join it one after the other. */
class Joining {
  readonly notes: Note[]
  private readonly positions: Map<string, number>
  private readonly ids: Set<string>
  private readonly places: Set<string>
  /** Titles that stood without a folder before. */
  private readonly looseTitles: Set<string>
  private readonly sameContent: Map<string, Set<string>>
  private readonly trashed: Set<string>
  private readonly placeCounts: Map<string, Set<ReadSource>>
  private readonly contentFolders: Map<string, Set<string>>

  constructor({ notes, trash }: NotesVault, sources: readonly ReadSource[]) {
    this.notes = [...notes]
    this.positions = new Map(notes.map(({ id }, index) => [id, index]))
    this.ids = new Set([...notes, ...trash].map(({ id }) => id))
    this.places = new Set(notes.map(({ title, folder }) => placeKey(title, folder)))
    this.looseTitles = new Set(notes.filter(({ folder }) => !folder).map(({ title }) => linkKey(title)))
    this.sameContent = groupsOf(notes, keyOfNote, ({ id }) => id)
    this.trashed = new Set(trash.map(keyOfNote))
    this.placeCounts = groupsOf(
      sources,
      ({ place }) => place,
      (source) => source,
    )
    this.contentFolders = groupsOf(
      sources,
      ({ content }) => content,
      ({ folder }) => folder,
    )
  }

  take(source: ReadSource, existingOnly: boolean): 'added' | 'placed' | 'unchanged' | 'skipped' | ImportConflict {
    if (this.placeCounts.get(source.place)!.size > 1) return 'duplicate-source'
    const matches = [...(this.sameContent.get(source.content) ?? [])].map((id) => this.notes[this.positions.get(id)!]!)
    if (matches.length > 0) return this.place(source, matches)
    if (this.trashed.has(source.content)) return 'trashed-note'
    if (this.places.has(source.place) || (source.folder && this.looseTitles.has(linkKey(source.title))))
      return 'different-content'
    if (existingOnly) return 'skipped'
    this.add(source)
    return 'added'
  }

  /** Gives a note that stood loose the folder of its file. */
  private place(source: ReadSource, matches: readonly Note[]): 'placed' | 'unchanged' | ImportConflict {
    const here = matches.filter(({ folder }) => (folder ?? '') === source.folder)
    if (here.length > 0) return here.length === 1 ? 'unchanged' : 'ambiguous-existing'
    const [match, another] = matches
    if (!source.folder && !another) return 'unchanged'
    if (another || this.contentFolders.get(source.content)!.size > 1) return 'ambiguous-existing'
    if (match!.folder) return 'different-folder'
    let updated: number
    try {
      updated = nextNoteTimestamp(match!.updated)
    } catch {
      return 'revision-limit'
    }
    this.notes[this.positions.get(match!.id)!] = { ...match!, folder: source.folder, updated }
    this.places.delete(placeKey(match!.title))
    this.places.add(placeKey(match!.title, source.folder))
    return 'placed'
  }

  private add({ title, body, folder, updated, place }: ReadSource): void {
    const note = newNote(isRevision(updated) ? updated : Date.now())
    let { id } = note
    for (let count = 2; this.ids.has(id); count++) id = `${note.id}-${count}`
    this.ids.add(id)
    this.places.add(place)
    this.notes.push({ ...note, id, title, body, ...(folder && { folder }) })
  }
}

/** Matches files with the notes by exact title and text. What doesn't fit is told, never forced. */
export function mergeMarkdownImport(
  vault: NotesVault,
  sources: readonly ImportSource[],
  { existingOnly = false } = {},
): ImportResult {
  const result = { vault, added: 0, placed: 0, unchanged: 0, skipped: 0 }
  const conflicts: { path: string; reason: ImportConflict }[] = []
  const refuseAll = (reason: ImportConflict): ImportResult => ({
    ...result,
    conflicts: [...conflicts, { path: '', reason }],
  })
  if (validateVault(vault).status !== 'ok') return refuseAll('invalid-vault')
  if (sources.length > IMPORT_MAX_FILES) return refuseAll('too-many-sources')
  const read: ReadSource[] = []
  for (const source of sources) {
    const answer = readSource(source)
    if (typeof answer === 'string') conflicts.push({ path: source.path, reason: answer })
    else read.push(answer)
  }
  if (read.reduce((total, { bytes }) => total + bytes, 0) > IMPORT_MAX_TOTAL_BYTES) return refuseAll('total-too-large')

  const joining = new Joining(vault, read)
  for (const source of read) {
    const answer = joining.take(source, existingOnly)
    if (answer === 'added' || answer === 'placed' || answer === 'unchanged' || answer === 'skipped') result[answer]++
    else conflicts.push({ path: source.path, reason: answer })
  }
  const changed = result.added + result.placed > 0
  return { ...result, vault: changed ? { ...vault, notes: joining.notes } : vault, conflicts }
}

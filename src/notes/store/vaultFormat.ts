import { isRecord } from '@/core/json'

/** A note. Its record is replaced, never edited: identity tells whether it changed. */
export interface Note {
  id: string
  title: string
  /** Markdown. */
  body: string
  /** The time of its last change, in ms. It only grows. */
  updated: number
  /** A path in the form of `normalizeNoteFolder`; absent at the root. */
  folder?: string
}

export interface TrashedNote extends Note {
  deletedAt: number
}

/** All notes of an account. */
export interface NotesVault {
  v: 1
  notes: readonly Note[]
  /** What was deleted lately. */
  trash: readonly TrashedNote[]
}

type VaultCheck = { status: 'ok' | 'invalid' | 'unsupported'; vault: NotesVault }

export const TRASH_DAYS = 30
export const TRASH_MS = TRASH_DAYS * 24 * 60 * 60 * 1000
/** The largest time that a date can hold. */
export const MAX_REVISION = 8_640_000_000_000_000

export const emptyVault = (): NotesVault => ({ v: 1, notes: [], trash: [] })

export const isRevision = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= MAX_REVISION

/** A folder's path as it is stored; empty for the root, nothing when it is none. */
export function normalizeNoteFolder(value: unknown): string | undefined {
  if (typeof value !== 'string' || value.length > 1024 || /[\p{Cc}:]/u.test(value)) return undefined
  const path = value.normalize('NFC').replaceAll('\\', '/')
  if (!path) return ''
  const parts = path.split('/')
  return parts.length <= 64 && parts.every((part) => !['', '.', '..'].includes(part.trim())) ? path : undefined
}

const NOTE_KEYS = new Set(['id', 'title', 'body', 'updated', 'folder'])

/** Records that passed once: a save would check ten thousand of them anew. */
const checked = { notes: new WeakSet<object>(), trash: new WeakSet<object>() }

function checkEntry(entry: unknown, list: 'notes' | 'trash'): 'ok' | 'invalid' | 'unsupported' {
  if (!isRecord(entry)) return 'invalid'
  if (checked[list].has(entry)) return 'ok'
  const trashed = list === 'trash'
  if (Object.keys(entry).some((key) => !NOTE_KEYS.has(key) && !(trashed && key === 'deletedAt'))) return 'unsupported'
  const { id, title, body, updated, folder, deletedAt } = entry
  const valid =
    typeof id === 'string' &&
    id !== '' &&
    typeof title === 'string' &&
    typeof body === 'string' &&
    isRevision(updated) &&
    (!trashed || isRevision(deletedAt)) &&
    (folder === undefined || (typeof folder === 'string' && normalizeNoteFolder(folder) === folder))
  if (valid) checked[list].add(entry)
  return valid ? 'ok' : 'invalid'
}

/** Takes a vault whole or not at all: what another version wrote must not be read halfway and then overwritten. */
export function validateVault(value: unknown): VaultCheck {
  const refuse = (status: 'invalid' | 'unsupported'): VaultCheck => ({ status, vault: emptyVault() })
  if (!isRecord(value)) return refuse('invalid')
  const { v, notes, trash } = value
  if (typeof v === 'number' && v !== 1) return refuse('unsupported')
  if (v !== 1 || !Array.isArray(notes) || !Array.isArray(trash)) return refuse('invalid')
  if (Object.keys(value).some((key) => !['v', 'notes', 'trash'].includes(key))) return refuse('unsupported')
  const ids = new Set<string>()
  for (const [list, entries] of [
    ['notes', notes],
    ['trash', trash],
  ] as const)
    for (const entry of entries as unknown[]) {
      const status = checkEntry(entry, list)
      if (status !== 'ok') return refuse(status)
      const { id } = entry as Note
      if (ids.has(id)) return refuse('invalid')
      ids.add(id)
    }
  return { status: 'ok', vault: value as unknown as NotesVault }
}

export const isStoredNote = (value: unknown): value is Note => checkEntry(value, 'notes') === 'ok'
export const isStoredTrash = (value: unknown): value is TrashedNote => checkEntry(value, 'trash') === 'ok'

/** Stored texts are compared character for character, so each is written here, in this order of keys. */
const orderedNote = ({ id, title, body, updated, folder, deletedAt }: Note & { deletedAt?: number }) => ({
  id,
  title,
  body,
  updated,
  folder,
  deletedAt,
})

export const serializeVault = ({ notes, trash }: NotesVault, database?: number): string =>
  JSON.stringify({ v: 1, notes: notes.map(orderedNote), trash: trash.map(orderedNote), database })

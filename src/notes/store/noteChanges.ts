import { toHex } from '@/core/bytes'
import { isRevision, type Note, type NotesVault, TRASH_MS } from '@/notes/store/vaultFormat'

/** The time of a change. It grows even when the clock stands still or runs back. */
export function nextNoteTimestamp(previous: number, now = Date.now()): number {
  if (!isRevision(previous) || !isRevision(now)) throw new Error('Invalid note revision')
  const next = Math.max(now, previous + 1)
  if (!isRevision(next)) throw new Error('Note revision limit reached')
  return next
}

export const newNote = (now = Date.now()): Note => ({
  id: `${now}-${toHex(crypto.getRandomValues(new Uint8Array(4)))}`,
  title: 'Новая заметка',
  body: '',
  updated: now,
})

/** Without what was deleted 30 days ago; the same vault when that is nothing. */
export function purgeTrash(vault: NotesVault, now = Date.now()): NotesVault {
  const trash = vault.trash.filter(({ deletedAt }) => now - deletedAt < TRASH_MS)
  return trash.length === vault.trash.length ? vault : { ...vault, trash }
}

export function trashNote(vault: NotesVault, id: string, now = Date.now()): NotesVault {
  const note = vault.notes.find((other) => other.id === id)
  if (!note) return vault
  const entry = { ...note, deletedAt: nextNoteTimestamp(note.updated, now) }
  return {
    v: 1,
    notes: vault.notes.filter((other) => other !== note),
    trash: [entry, ...vault.trash.filter((other) => other.id !== id)],
  }
}

export function restoreNote(vault: NotesVault, id: string, now = Date.now()): NotesVault {
  const entry = vault.trash.find((other) => other.id === id)
  if (!entry) return vault
  const { deletedAt, ...note } = entry
  const restored = { ...note, updated: nextNoteTimestamp(Math.max(note.updated, deletedAt), now) }
  return {
    v: 1,
    notes: [restored, ...vault.notes.filter((other) => other.id !== id)],
    trash: vault.trash.filter((other) => other !== entry),
  }
}

import type { ToastOptions } from '@/core/notify/toast'
import { type NotesVault, notesVault } from '@/crypto/notesPorts'

/** How it went with the notes of a restored backup. "none": it has none. "older": some texts went into the trash. */
export type NotesOutcome = 'none' | 'broken' | 'busy' | 'error' | 'quota' | 'conflict' | 'ok' | 'older'

export const hasNotes = ({ notes, trash }: NotesVault): boolean => notes.length + trash.length > 0

/** Whether the stored notes can be read; true when there are none. */
export const readableNotes = (account: string): boolean =>
  ['ok', 'missing'].includes(notesVault.readVaultState(account).status)

/** Merges the notes of a backup into the account's. `check` throws once another account signed in. */
export async function restoreNotes(account: string, backup: NotesVault, check: () => void): Promise<NotesOutcome> {
  await notesVault.load(account)
  const { status, vault } = notesVault.validateVault(backup)
  if (status !== 'ok') return 'broken'
  if (!hasNotes(vault)) return 'none'
  const writer = await notesVault.acquireVaultWriter(account)
  if (writer.status !== 'ready') return writer.status === 'busy' ? 'busy' : 'error'
  try {
    check()
    if (!readableNotes(account)) return 'error'
    const flushed = await notesVault.flushVault(account)
    check()
    if (flushed !== 'ok') return flushed
    const current = notesVault.readCurrentVault(account)
    const merged = notesVault.mergeBackup(current, vault)
    const known = new Set([...current.trash, ...vault.trash])
    const written = await notesVault.writeVault(account, merged)
    return written === 'ok' && merged.trash.some((entry) => !known.has(entry)) ? 'older' : written
  } finally {
    writer.release()
  }
}

const NOTES_NEWS: Partial<Record<NotesOutcome, string>> = {
  quota: 'Заметки не поместились – мало места',
  error: 'Заметки не сохранились',
  busy: 'Заметки открыты для записи в другом окне',
  conflict: 'Есть другая версия заметок – восстановление остановлено',
  broken: 'Заметки из копии не прочитались',
  older: 'Тексты заметок, которые с тех пор изменились, лежат в корзине заметок с пометкой «конфликт»',
}

/** What to tell after a restore. News about the notes stays on the screen until it is dismissed. */
export function backupNotesMessage(text: string, notes: NotesOutcome): { text: string } & ToastOptions {
  const news = NOTES_NEWS[notes]
  return news ? { text: `${text}. ${news}`, sticky: true } : { text, sticky: false }
}

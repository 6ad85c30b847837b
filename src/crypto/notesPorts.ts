import { ports } from '@/core/ports'

/** All notes of an account. Only the notes look inside. */
export interface NotesVault {
  v: 1
  notes: readonly unknown[]
  trash: readonly unknown[]
}

type WriteStatus = 'ok' | 'busy' | 'error' | 'conflict' | 'quota'
type WriterRole = { status: 'ready'; release: () => void } | { status: 'busy' | 'unavailable' }

const EMPTY_VAULT: NotesVault = { v: 1, notes: [], trash: [] }

/** The notes, for backups. Without them nothing is there to save, and nothing can be restored. */
export const notesVault = ports({
  /** Loads the notes' code and the account's notes: the other ports work from then on. */
  load: (_account: string): Promise<void> => Promise.resolve(),
  readVaultState: (_account: string): { status: string } => ({ status: 'missing' }),
  /** With the edits that aren't written yet. */
  readCurrentVault: (_account: string): NotesVault => EMPTY_VAULT,
  validateVault: (value: unknown): { status: string; vault: NotesVault } => ({
    status: 'ok',
    vault: value as NotesVault,
  }),
  /** Writes what waits, of every account. */
  flushZozazudNow: (): Promise<void> => Promise.resolve(),
  flushVault: (_account: string): Promise<WriteStatus> => Promise.resolve('ok'),
  /** One window at a time writes an account's notes. */
  acquireVaultWriter: (_account: string): Promise<WriterRole> => Promise.resolve({ status: 'unavailable' }),
  mergeBackup: (current: NotesVault, _backup: NotesVault): NotesVault => current,
  writeVault: (_account: string, _vault: NotesVault): Promise<WriteStatus> => Promise.resolve('error'),
})

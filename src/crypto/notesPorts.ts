import { port } from '@/core/ports'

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
export const notesVault = {
  /** Brings the notes in and reads the account's: the others answer for it from then on. */
  load: port((_account: string): Promise<void> => Promise.resolve()),
  readVaultState: port((_account: string): { status: string } => ({ status: 'missing' })),
  /** With the edits that aren't written yet. */
  readCurrentVault: port((_account: string): NotesVault => EMPTY_VAULT),
  validateVault: port((value: unknown): { status: string; vault: NotesVault } => ({
    status: 'ok',
    vault: value as NotesVault,
  })),
  /** Writes what waits, of every account. */
  flushZozazudNow: port((): Promise<void> => Promise.resolve()),
  flushVault: port((_account: string): Promise<WriteStatus> => Promise.resolve('ok')),
  /** One window at a time writes an account's notes. */
  acquireVaultWriter: port((_account: string): Promise<WriterRole> => Promise.resolve({ status: 'unavailable' })),
  mergeVaults: port((current: NotesVault, _incoming: NotesVault): NotesVault => current),
  writeVault: port((_account: string, _vault: NotesVault): Promise<WriteStatus> => Promise.resolve('error')),
}

/*
 * Connects the notes port to the vault store at the first call, and opens the given account's
 * vault at every call. The port's functions for a single account are told which one each time, so
 * one connection serves later accounts too.
 */
import { connectPorts } from '@/core/ports'
import { wait } from '@/core/wait'
import { notesVault } from '@/crypto/notesPorts'
import { mergeBackup } from '@/notes/store/mergeVaults'
import { flushVault, flushZozazudNow } from '@/notes/store/noteSaver'
import { type NotesVault, validateVault } from '@/notes/store/vaultFormat'
import {
  acquireVaultWriter,
  openVault,
  readCurrentVault,
  readVaultState,
  vaultOnDisk,
  vaultsOnDisk,
  writeVault,
} from '@/notes/store/vaultStore'

/** The program ends, whether the database is done or not. */
const QUIT_MS = 1000

let plugged = false

/** Reads an account's notes, and lets backups and the program's end reach them. */
export async function plugNotesVault(account: string): Promise<void> {
  if (!plugged) {
    plugged = true
    connectPorts(notesVault, {
      readVaultState,
      readCurrentVault,
      validateVault,
      flushZozazudNow: () => {
        // Flushed before the race, so that vaultsOnDisk is asked once the writes have been handed
        // over.
        flushZozazudNow()
        return Promise.race([vaultsOnDisk(), wait(QUIT_MS)])
      },
      flushVault: (of) => Promise.resolve(flushVault(of)),
      acquireVaultWriter,
      mergeBackup: (current, backup) => mergeBackup(current as NotesVault, backup as NotesVault),
      writeVault: async (of, vault) => {
        const status = writeVault(of, vault as NotesVault)
        // After an 'ok' the caller still waits for the database's own answer; another status is
        // passed on at once.
        return status === 'ok' ? vaultOnDisk(of) : status
      },
    })
  }
  await openVault(account)
}

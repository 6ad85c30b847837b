import { notesVault } from '@/crypto/notesPorts'

/** Plugs the notes into the rest. Nothing of them loads before somebody opens them, or saves a backup. */
export function wireNotes(): void {
  notesVault.load.connect(async (account) => {
    const { plugNotesVault } = await import('@/notes/store/backupVault')
    await plugNotesVault(account)
  })
}
